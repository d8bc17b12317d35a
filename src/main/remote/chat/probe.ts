import type { DashboardStatus } from '../../../shared/dashboard/status.ts';
import { isRecord } from '../../../shared/record.ts';
import { type AcceptedSocket, dashboardWsUrl, probeDashboardWebSocket } from '../../dashboard/index.ts';
import { RemoteError, saysEngineIsAway } from '../failure.ts';
import { hostOf, namedProfile, normalizeRemoteDashboardBaseUrl, type RemoteRequestConfig } from '../http/address.ts';
import { remoteRequestJson } from '../http/request.ts';
import { readSessionPage } from '../http/sessions/list.ts';
import type { FarSocket, PassThrough } from './pass-through.ts';

/** A connection of its own may need three journeys, each of seconds. */
const PROBE_MS = 10_000;

const dashboardStatusRequiresOAuth = (status: unknown): boolean => isRecord(status) && status.auth_required === true;

/**
 * Resolves when the engine's dashboard would carry a chat of this profile; fails with a `RemoteError` that says why
 * not. The three questions travel together, and are judged in their order. `take` may keep the chat's socket.
 */
export async function probeRemoteDashboard(
  config: RemoteRequestConfig,
  take?: (accepted: AcceptedSocket) => void,
): Promise<void> {
  const wsUrl = dashboardWsUrl(normalizeRemoteDashboardBaseUrl(config.remoteUrl), config.apiKey.trim());
  const status = remoteRequestJson({ ...config, profile: undefined }, '/api/status', { timeoutMs: PROBE_MS });
  const sessions = readSessionPage(config, { limit: 1 }, { timeoutMs: PROBE_MS });
  const socket = probeDashboardWebSocket({ wsUrl }, PROBE_MS, take);
  void Promise.allSettled([sessions, socket]);

  if (dashboardStatusRequiresOAuth(await status)) throw new RemoteError('dashboard-wants-sign-in');
  await sessions;
  await socket.catch((error: Error & { statusCode?: number; code?: string }) => {
    // Only an answer says that there is no such chat; anything else is the line.
    const { statusCode, code = 'ETIMEDOUT' } = error;
    if (statusCode && !saysEngineIsAway(statusCode))
      throw new RemoteError('dashboard-no-socket', { reason: statusCode });
    throw new RemoteError('unreachable', { host: hostOf(config), reason: statusCode ?? code });
  });
}

/** A failure as an answer. */
export function notRunning(error: unknown, supported = true): DashboardStatus {
  const errorCode = error instanceof RemoteError ? error.code : undefined;
  return { supported, running: false, error: (error as Error).message, errorCode };
}

interface FarDashboard extends Pick<FarSocket, 'leadsThere'> {
  config: RemoteRequestConfig;
  mode: 'remote' | 'ssh';
  /** False once the connection is another one. */
  current(): boolean;
}

/** Proves the dashboard usable, and gives the page its way there. Never rejects. */
export async function farDashboardStatus(
  passThrough: PassThrough,
  { config, mode, current, leadsThere }: FarDashboard,
): Promise<DashboardStatus> {
  try {
    const far = { baseUrl: normalizeRemoteDashboardBaseUrl(config.remoteUrl), key: config.apiKey.trim(), leadsThere };
    // Over SSH the line and the gateway have just been looked at, and another chat's socket proves the rest.
    const isProved = mode === 'ssh' && passThrough.isInUse(far);
    if (!isProved) await probeRemoteDashboard(config, (accepted) => passThrough.keep(far, accepted));
    if (!current()) throw new RemoteError('connection-changed');
    const near = await passThrough.open(far);
    const profile = namedProfile(config);
    return { supported: true, running: true, connection: { ...near, mode, ...(profile && { profile }) } };
  } catch (error) {
    return notRunning(error);
  }
}
