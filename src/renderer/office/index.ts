/*
 * Loads the office page through a dynamic import, wrapped by `fetched`.
 */
import { fetched } from '../fetched.tsx';

export const Office = fetched(async () => (await import('./office.tsx')).Office);
