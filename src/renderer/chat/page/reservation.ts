import type { ChatRunActivity } from '../runs/index.ts';

/** The main process's leave to give the engine work. It refuses while the engine is being changed. */
export function createReservation(runId: string, activity: Pick<ChatRunActivity, 'closing'>) {
  let early: Promise<boolean> | undefined;
  const ask = (): Promise<boolean> => window.ostrelAPI.beginChatActivity(runId);
  return {
    /** Asks while the message is still being prepared. */
    askEarly(): Promise<boolean> {
      early = ask();
      early.catch(() => {}); // Whoever reserves hears of it.
      return early;
    },
    /** The message is on its way, or doesn't go out: the next one asks for itself. */
    forget(): void {
      early = undefined;
    },
    async reserve(): Promise<void> {
      if (activity.closing) throw new Error('chat-run-closing');
      const asked = early ?? ask();
      early = undefined;
      if (!(await asked)) throw new Error('switch-busy');
    },
  };
}
