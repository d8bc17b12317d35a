/** The profiles: their page and their editor. */
import { fetched } from '../fetched.tsx';

export const Agents = fetched(async () => (await import('./agents.tsx')).default);
export { ProfileModalProvider, useProfileModal } from './editor/service.tsx';
export { switchEngineTo } from './refusals.ts';
