/*
 * Puts the schedules page behind a dynamic import, handed to `fetched`.
 */
import { fetched } from '../fetched.tsx';

export const Schedules = fetched(async () => (await import('./schedules.tsx')).Schedules);
