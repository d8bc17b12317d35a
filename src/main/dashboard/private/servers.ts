import { randomUUID } from 'node:crypto';
import {
  addCommandSecrets,
  addProxyVariables,
  prepareProfileForStart,
  profileExists,
  resolveGatewayProfile,
} from '../../engine-files/index.ts';
import { assertProfileRuntimeStartAllowed, isBackendUpdateInFlight } from '../../engine-state/index.ts';
import { planAgainstLiveIdentity, tuiGatewayClients, tuiGatewayRuntimeByProfile } from '../../gateway/index.ts';
import { proveReady } from '../launch.ts';
import { dashboardLogPath } from '../log-file.ts';
import { unsupportedReasonForLocalSpawn } from '../program.ts';
import { createDashboardRegistry } from '../registry.ts';
import { prepareProcess } from '../spawn.ts';
import { createDashboardStop } from '../stop.ts';
import { BLOCKED_BY_SHUTDOWN, TuiGatewayClient } from './client.ts';
import { desktopTuiGatewayEnvSnapshot } from './environment.ts';
import { pickDashboardPort } from './port.ts';

/**
 * A second server for each profile, for the main process's own questions: it is started when first asked, and no page
 * learns its address. Client and process are entered with the gateway, which stops them with its own.
 */
export function createPrivateServers(readyLimitMs: number) {
  const registry = createDashboardRegistry();
  const { endServer, endEverything } = createDashboardStop(registry);
  const ending = new Map<string, Promise<{ clean: boolean }>>();
  let quitRequested = false;

  /** Starts nothing yet. Throws while the application ends, the engine is replaced or the profile is being switched. */
  function getTuiGatewayClient(profile?: string): TuiGatewayClient {
    if (quitRequested) throw new Error(BLOCKED_BY_SHUTDOWN);
    if (isBackendUpdateInFlight()) throw new Error('Quorvel dashboard gateway start is blocked by backend update');
    const key = resolveGatewayProfile(profile);
    assertProfileRuntimeStartAllowed(key);
    const present = tuiGatewayClients.get(key);
    if (present instanceof TuiGatewayClient && !present.stopping) return present;
    present?.stop(); // Left by a stop that was refused half way.
    const client = createClient(key);
    tuiGatewayClients.set(key, client);
    return client;
  }

  function createClient(key: string): TuiGatewayClient {
    const { env, ...given } = desktopTuiGatewayEnvSnapshot(key);
    const client: TuiGatewayClient = new TuiGatewayClient({
      async prepare() {
        const obstacle = profileExists(key) ? unsupportedReasonForLocalSpawn() : 'profile-not-found';
        if (obstacle) throw new Error(obstacle);
        const [port] = await Promise.all([pickDashboardPort(), prepareProfileForStart(key)]);
        return () => spawn(port);
      },
      prove: (server) => proveReady(server, readyLimitMs),
      end: (server) =>
        void ending.set(
          key,
          endServer(server).catch(() => ({ clean: false })),
        ),
      retire() {
        if (tuiGatewayClients.get(key) === client) tuiGatewayClients.delete(key);
      },
      isRegistered: ({ proc }) =>
        tuiGatewayClients.get(key) === client && tuiGatewayRuntimeByProfile.get(key)?.proc === proc,
      hasStaleCredentials() {
        try {
          return planAgainstLiveIdentity(desktopTuiGatewayEnvSnapshot(key).runtimeIdentity, given.runtimeIdentity)
            .changed;
        } catch {
          return true; // No credentials can be given now, so the ones that it has are out of date.
        }
      },
    });

    function spawn(port: number) {
      const token = randomUUID();
      const own = { ...env, OSTREL_DASHBOARD_SESSION_TOKEN: token, OSTREL_DASHBOARD_TUI: '1' };
      addCommandSecrets(own, key);
      addProxyVariables(own, key);
      const words = ['serve', '--host', '127.0.0.1', '--port', String(port)];
      const server = prepareProcess({ key, port, token, env: own, words, given, logPath: dashboardLogPath(key) })();
      const { proc } = server;
      registry.add(key, server);
      tuiGatewayRuntimeByProfile.set(key, { proc, ...given });
      const forget = () => tuiGatewayRuntimeByProfile.get(key)?.proc === proc && tuiGatewayRuntimeByProfile.delete(key);
      proc.once('exit', forget).on('error', forget);
      return server;
    }
    return client;
  }

  /** Ends the profile's private server with its workers, and leaves the gateway alone. */
  async function stopPrivateServer(key: string): Promise<{ clean: boolean }> {
    ending.delete(key);
    tuiGatewayClients.get(key)?.stop();
    tuiGatewayClients.delete(key);
    return ending.get(key) ?? { clean: true };
  }

  function stopOwnedTuiRuntimesOnQuit(): Promise<{ clean: boolean }> {
    quitRequested = true;
    for (const client of tuiGatewayClients.values()) client.cancelPendingStart();
    tuiGatewayClients.clear();
    return endEverything();
  }

  return { getTuiGatewayClient, stopPrivateServer, stopOwnedTuiRuntimesOnQuit };
}
