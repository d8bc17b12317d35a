/** The tabs "Skills" and "Bundles". */
import { fetched } from '../fetched.tsx';

export const Discover = fetched(async () => (await import('./discover.tsx')).default);
