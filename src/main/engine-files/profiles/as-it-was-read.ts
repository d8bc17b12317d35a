import { CHANGED_MEANWHILE } from '../../../shared/engine/memory.ts';

/** The agent edits the same files as the user. A caller that names no text it had read overwrites whatever is there. */
export function assertAsItWasRead(present: string | undefined, read: string | null | undefined): void {
  if (typeof read === 'string' && present !== read) throw new Error(CHANGED_MEANWHILE);
}
