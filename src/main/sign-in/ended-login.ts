import { setTimeout as sleep } from 'node:timers/promises';
import { isRelaunchPending, loadSession, withAuthMutation } from '../accounts/index.ts';
import type { SignInParts } from './parts.ts';
import type { WorkParts } from './work-identity.ts';

const LOOK_AGAIN_MS = 1000;

export type EndedLogin = ReturnType<typeof createEndedLogin>;

/** A login that the service takes no longer. Its end may restart Quorvel, so it waits while a chat is at work. */
export function createEndedLogin(parts: SignInParts & WorkParts) {
  let ended: string | undefined;

  /** A server that doesn't say may be broken, and the window knows of its own chats. Those are counted last. */
  const isChatAtWork = async (): Promise<boolean> =>
    (await parts.isServerAtWork().catch(() => false)) || parts.activeRunCount() > 0;

  /** Nothing is said of a later login. */
  const isEnded = () => ended !== undefined && loadSession() === ended;

  async function endLater(end: () => Promise<unknown>): Promise<void> {
    while (isEnded()) {
      // Refused while a sign-in or a sign-out is under way, which sees to it itself or leaves it to the next look.
      if (!(await isChatAtWork()) && isEnded()) await withAuthMutation(end);
      if (isEnded()) await sleep(LOOK_AGAIN_MS, undefined, { ref: false });
    }
    if (!isRelaunchPending()) parts.notifyLoginEnded();
  }

  return {
    isChatAtWork,
    isEnded,
    /** The user still has the root, and is to sign in again. */
    isHeld: async () => isEnded() && (await isChatAtWork()),
    /** `end` forgets the login. */
    endWhenIdle(end: () => Promise<unknown>): void {
      if (isEnded()) return;
      ended = loadSession();
      void endLater(end).catch((error) => console.error('[auth] the ended login is left:', error.message));
    },
  };
}
