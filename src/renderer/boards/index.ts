/*
 * Imports the board page dynamically, once `fetched` runs the callback.
 */
import { fetched } from '../fetched.tsx';

export const Kanban = fetched(async () => (await import('./kanban.tsx')).Kanban);
