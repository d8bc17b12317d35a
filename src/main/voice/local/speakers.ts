/** Who speaks, by where the engine runs. */
import type { Dashboards } from '../../dashboard/index.ts';
import { getConnectionConfig } from '../../engine-files/index.ts';
import { httpTarget, normalizeRemoteDashboardBaseUrl, sshHost } from '../../remote/index.ts';
import type { FindSpeaker } from './speech-output.ts';

/**
 * Uses the dashboard that already runs and starts one otherwise, so the first request may take
 * longer. A failed start yields its error, which speakText tells as "dashboard".
 */
export const localSpeaker =
  ({ getDashboardStatus, startDashboard }: Dashboards): FindSpeaker =>
  async (profile) => {
    const known = await getDashboardStatus(profile);
    const { running, connection, error } = known.running && known.connection ? known : await startDashboard(profile);
    return running ? { connection } : { error };
  };

/** The legacy road has no dashboard to ask. */
export const httpSpeaker: FindSpeaker = async (named) => {
  // For the legacy transport the empty answer makes speakText say "noDashboard", which is no error
  // of the connection.
  const { remoteUrl, apiKey, remoteChatTransport, profile } = httpTarget(named);
  if (remoteChatTransport === 'legacy') return {};
  return { connection: { baseUrl: normalizeRemoteDashboardBaseUrl(remoteUrl), token: apiKey.trim(), profile } };
};

export const sshSpeaker: FindSpeaker = async (named) => {
  if (getConnectionConfig().sshChatTransport === 'legacy') return {};
  try {
    // A tunnel or gateway that can't be reached is returned as a value, so speakText can pass the
    // message on as a detail instead of rejecting.
    const { remoteUrl, apiKey, profile } = await sshHost().gateways.target(named, { atWish: true });
    return { connection: { baseUrl: remoteUrl, token: apiKey, profile } };
  } catch (error) {
    return { error: (error as Error).message };
  }
};
