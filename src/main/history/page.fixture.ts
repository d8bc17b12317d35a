/*
 * Gives tests the history channels as plain async functions, without a bridge in between. The real
 * handlers are created with a fixed locale and connection, the set for the connection's mode is
 * chosen, and each is wrapped under its channel's name.
 */
import type { Call } from '../../bridge/channel.ts';
import type { historyChannels } from '../../bridge/channels/history.ts';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { createHistoryHandlers } from './handlers.ts';

type Channels = typeof historyChannels;

/** What the page calls, answered at once. */
export type HistoryPage = {
  /**
   * Drops the channel's own type and keeps its arguments and result, so calls are checked like
   * those of the page.
   */
  [Channel in keyof Channels]: Channels[Channel] extends Call<infer Args, infer Result>
    ? (...args: Args) => Promise<Result>
    : never;
};

interface PageOptions {
  connection?: Partial<ConnectionConfig>;
  /** Whether previews of deletions still hold. */
  isCurrent?: () => boolean;
}

/** The history channels of a page whose engine runs on this machine. */
export function openHistoryPage({ connection, isCurrent = () => true }: PageOptions = {}): HistoryPage {
  const served = createHistoryHandlers({
    getAppLocale: () => 'en',
    captureDeletionContext: () => isCurrent,
    getConnectionConfig: () => ({ mode: 'local', ...connection }) as ConnectionConfig,
  });
  const isLocal = (connection?.mode ?? 'local') === 'local';
  // Spreading false adds nothing, so with any mode but 'local' just the handlers of `everywhere`
  // remain.
  const handlers = { ...served.everywhere, ...(isLocal && served.local) } as Record<
    string,
    (...args: unknown[]) => unknown
  >;
  // Being async, it turns a handler's plain result into a promise and its throw into a rejection.
  const call =
    (name: string) =>
    async (...args: unknown[]) =>
      handlers[name]?.(...args);
  return Object.fromEntries(Object.keys(handlers).map((name) => [name, call(name)])) as HistoryPage;
}
