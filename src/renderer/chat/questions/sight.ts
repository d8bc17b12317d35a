import { SETTLING_MS } from '../../ui/index.ts';

/** "new": it has only just appeared. "unread": the end of its text was never in sight. */
type Unseen = 'new' | 'unread';

export type Sight = ReturnType<typeof createSight>;

/** What the user has seen of the request that waits for leave: nobody can allow what was never in sight. */
export function createSight() {
  let shown = { id: '', since: 0, isRead: false };
  return {
    /** The request's card stands on the page. */
    show(id: string): void {
      shown = { id, since: performance.now(), isRead: false };
    },
    /** So does the end of its text. */
    reachEnd(id: string): void {
      if (id === shown.id) shown.isRead = true;
    },
    /** What speaks against an approval; nothing when it may go. */
    lacks(id: string): Unseen | undefined {
      if (id !== shown.id || performance.now() - shown.since < SETTLING_MS) return 'new';
      return shown.isRead ? undefined : 'unread';
    },
  };
}
