import type { ConnectionConfig } from '../../../shared/engine/connection.ts';
import { getConnectionConfig } from '../../engine-files/index.ts';
import { profileOrActive } from '../../profile-paths/index.ts';
import { RemoteError, shouldUseLegacyRemoteFallback } from '../failure.ts';

export type HttpTarget = ConnectionConfig & { profile: string };

/** The saved connection, for requests about a profile; without a name, the active one. */
export const httpTarget = (profile?: string): HttpTarget => ({
  ...getConnectionConfig(),
  profile: profileOrActive(profile),
});

/** Asks the engine, or takes the older road, as the preference says. Only for what may be tried on both. */
export async function withRemoteDashboard<Result>(
  { remoteChatTransport }: Pick<ConnectionConfig, 'remoteChatTransport'>,
  dashboardOperation: () => Promise<Result>,
  legacyOperation: () => Result | Promise<Result>,
): Promise<Result> {
  if (remoteChatTransport === 'legacy') return legacyOperation();
  try {
    return await dashboardOperation();
  } catch (error) {
    // Only when the engine itself has said no: without a line or a key, the other road would answer in its name.
    const wasAsked = !(error instanceof RemoteError) || error.code === 'rejected';
    if (remoteChatTransport === 'auto' && wasAsked && shouldUseLegacyRemoteFallback(error)) return legacyOperation();
    throw error;
  }
}
