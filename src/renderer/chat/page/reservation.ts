import type { ChatRunActivity } from '../runs/index.ts';

/**
 * The main process's leave to give the engine work, and its account of who is at work. That begins with the leave, and
 * ends when the work is done, when nothing came of it, and when the page goes.
 */
export function createReservation(
  runId: string,
  activity: Pick<ChatRunActivity, 'closing'>,
  /** As of now, not as it was drawn last. */
  isAtWork: () => boolean,
) {
  let early: Promise<boolean> | undefined;
  /** What the user sent and the page hasn't dealt with yet: work may still come of it. */
  let submitting = 0;
  let counts = false;
  let isGone = false;

  function ask(): Promise<boolean> {
    counts = true;
    return window.ostrelAPI.beginChatActivity(runId);
  }

  function end(): void {
    early = undefined;
    if (!counts) return;
    counts = false;
    window.ostrelAPI.endChatActivity(runId).catch(() => {}); // The main process is going, and its account with it.
  }

  /** To be called after every change of the page's work. */
  function settle(): void {
    if (isGone || submitting > 0) return;
    if (!isAtWork()) end();
    // The engine began it by itself. Whether that suits the main process changes nothing any more.
    else if (!counts && !activity.closing) ask().catch(() => {});
  }

  return {
    settle,
    /** Asks while the message is still being prepared. */
    askEarly(): Promise<boolean> {
      early = ask();
      early.catch(() => {}); // Whoever reserves hears of it.
      return early;
    },
    async whileSubmitting(submitted: Promise<void>): Promise<void> {
      submitting += 1;
      try {
        await submitted;
      } finally {
        submitting -= 1;
        early = undefined; // The next message asks for itself.
        settle();
      }
    },
    async reserve(): Promise<void> {
      if (activity.closing || isGone) throw new Error('chat-run-closing');
      const asked = early ?? ask();
      early = undefined;
      if (!(await asked)) throw new Error('switch-busy');
    },
    /** The page stands, until the returned function is called. */
    begin(): () => void {
      isGone = false;
      return () => {
        isGone = true;
        end();
      };
    },
  };
}
