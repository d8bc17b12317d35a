/**
 * What happens once the service has ended a login.
 *
 * - Its root stays open while an agent is at work, and after use for ten minutes without any input.
 * - The next start ends it in any case, and nobody signs in beside a chat at work.
 */
import os from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { isRelaunchPending, loadSession, withAuthMutation } from '../accounts/index.ts';
import type { SignInParts } from './parts.ts';
import type { WorkParts } from './work-identity.ts';

const LOOK_AGAIN_MS = 1000;
/** Whoever was at the window for so long without a key or a move has gone, and others may come. A text names the time. */
const LEFT_AFTER_S = 600;

export type EndedLogin = ReturnType<typeof createEndedLogin>;

/**
 * A login that the service takes no longer. Its end mostly restarts Quorvel, so it never comes between somebody and what
 * they are at: once the window was used, it waits until they ask for it or have left.
 */
export function createEndedLogin(parts: SignInParts & WorkParts) {
  let ended: string | undefined;
  /** In seconds since the computer's start: these count its sleep, when it is left alone too, and nobody can set them. */
  let lastUse: number | undefined;

  /** A server that doesn't say may be broken, and the window knows of its own chats. Those are counted last. */
  const isChatAtWork = async (): Promise<boolean> =>
    (await parts.isServerAtWork().catch(() => false)) || parts.activeRunCount() > 0;

  /** Nothing is said of a later login. */
  const isEnded = () => ended !== undefined && loadSession() === ended;

  const isInUse = () => lastUse !== undefined && os.uptime() - lastUse < LEFT_AFTER_S;
  const isNeeded = async () => isInUse() || (await parts.isAgentAtWork()) || isInUse();

  /** What somebody has left half done is to be found again: the time runs from now. */
  function noteRefusal(): void {
    if (lastUse !== undefined && !isEnded()) lastUse = os.uptime();
  }

  async function endLater(end: () => Promise<unknown>): Promise<void> {
    while (isEnded()) {
      if (lastUse !== undefined && parts.activeRunCount() > 0) lastUse = os.uptime(); // its answer is still to be read
      // Refused while a sign-in or a sign-out is under way, which sees to it itself or leaves it to the next look.
      if (!(await isNeeded()) && isEnded()) await withAuthMutation(end);
      if (isEnded()) await sleep(LOOK_AGAIN_MS, undefined, { ref: false });
    }
    if (!isRelaunchPending()) parts.notifyLoginEnded();
  }

  return {
    isChatAtWork,
    isEnded,
    /** Whether a login that is refused now must wait for its end. */
    async mustWait(): Promise<boolean> {
      noteRefusal();
      return isNeeded();
    },
    /** The user still has the root, and is to sign in again. */
    isHeld: async () => isEnded() && (await isNeeded()),
    /** Somebody is at the window. */
    noteUse(): void {
      lastUse = os.uptime();
    },
    /** `end` forgets the login. */
    endWhenLeft(end: () => Promise<unknown>): void {
      if (isEnded()) return;
      noteRefusal();
      ended = loadSession();
      void endLater(end).catch((error) => console.error('[auth] the ended login is left:', error.message));
    },
  };
}
