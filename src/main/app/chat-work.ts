import type { appChannels } from '../../bridge/channels/app.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { AppWindow, Caller } from '../../platform/types.ts';

interface ChatWorkParts {
  /** While the login, the data root or the engine is being changed, no answer may begin. */
  refused(): boolean;
  /** No message goes to an engine that is just being replaced: it waits for the next one. */
  whenMayBeSent?(): Promise<void>;
  /** How many turns the main process itself is carrying. */
  pendingSends?(): number;
  isServerAtWork?(profile?: string): Promise<boolean>;
  /** An answer has ended: what waited for that may go on. */
  ended?(): void;
}

/** Which answers are running in the window, so that nothing changes the ground under them. */
export function createChatWork({
  refused,
  whenMayBeSent = async () => {},
  pendingSends = () => 0,
  isServerAtWork = async () => false,
  ended,
}: ChatWorkParts) {
  const running = new Map<AppWindow, Set<string>>();
  const watched = new WeakSet<AppWindow>();

  /** A page that is gone can't say that its answers ended. */
  function watch(window: AppWindow): void {
    if (watched.has(window)) return;
    watched.add(window);
    for (const event of ['closed', 'crashed', 'left'] as const) window.on(event, () => void running.delete(window));
  }

  const count = () => running.values().reduce((sum, runs) => sum + runs.size, pendingSends());

  const handlers: Pick<
    Handlers<typeof appChannels>,
    'chat-activity-begin' | 'chat-activity-end' | 'is-chat-at-work' | 'is-server-at-work'
  > = {
    'is-chat-at-work': () => count() > 0,
    'is-server-at-work': isServerAtWork,
    'chat-activity-begin': {
      async fromPage({ window }: Caller, runId: unknown) {
        if (typeof runId !== 'string' || runId === '' || runId.length > 200 || refused()) return false;
        watch(window);
        running.set(window, (running.get(window) ?? new Set()).add(runId));
        await whenMayBeSent();
        return true;
      },
    },
    'chat-activity-end': {
      fromPage({ window }: Caller, runId: unknown) {
        const runs = running.get(window);
        if (typeof runId !== 'string' || !runs) return;
        runs.delete(runId);
        if (runs.size === 0) running.delete(window);
        ended?.();
      },
    },
  };

  return {
    handlers,
    count,
    forgetAll: () => running.clear(),
  };
}
