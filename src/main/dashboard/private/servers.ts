import { randomUUID } from 'node:crypto';
import { addCommandSecrets, type FinishEnvironment, prepareProfileForStart } from '../../engine-files/index.ts';
import { assertProfileRuntimeStartAllowed, isBackendUpdateInFlight } from '../../engine-state/index.ts';
import { planAgainstLiveIdentity, privateServerByProfile, privateServerClients } from '../../gateway/index.ts';
import { keepKeysFromStrangers } from '../../model-library/index.ts';
import { profileExists, profileOrActive } from '../../profile-paths/index.ts';
import { proveReady } from '../launch.ts';
import { dashboardLogPath } from '../log-file.ts';
import { unsupportedReasonForLocalSpawn } from '../program.ts';
import { createDashboardRegistry } from '../registry.ts';
import { prepareProcess } from '../spawn.ts';
import { createDashboardStop } from '../stop.ts';
import { BLOCKED_BY_SHUTDOWN, PrivateServerClient } from './client.ts';
import { privateServerEnvSnapshot } from './environment.ts';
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
  function getPrivateServerClient(profile?: string): PrivateServerClient {
    if (quitRequested) throw new Error(BLOCKED_BY_SHUTDOWN);
    if (isBackendUpdateInFlight()) throw new Error('Quorvel dashboard gateway start is blocked by backend update');
    const key = profileOrActive(profile);
    assertProfileRuntimeStartAllowed(key);
    const present = privateServerClients.get(key);
    if (present instanceof PrivateServerClient && !present.stopping) return present;
    present?.stop(); // Left by a stop that was refused half way.
    const client = createClient(key);
    privateServerClients.set(key, client);
    return client;
  }

  function createClient(key: string): PrivateServerClient {
    const { env, ...given } = privateServerEnvSnapshot(key);
    const client: PrivateServerClient = new PrivateServerClient({
      async prepare() {
        const obstacle = profileExists(key) ? unsupportedReasonForLocalSpawn() : 'profile-not-found';
        if (obstacle) throw new Error(obstacle);
        const [port, finish] = await Promise.all([pickDashboardPort(), prepareProfileForStart(key)]);
        keepKeysFromStrangers(key);
        return () => spawn(port, finish);
      },
      prove: (server) => proveReady(server, readyLimitMs),
      end: (server) =>
        void ending.set(
          key,
          endServer(server).catch(() => ({ clean: false })),
        ),
      retire() {
        if (privateServerClients.get(key) === client) privateServerClients.delete(key);
      },
      isRegistered: ({ proc }) =>
        privateServerClients.get(key) === client && privateServerByProfile.get(key)?.proc === proc,
      hasStaleCredentials() {
        try {
          return planAgainstLiveIdentity(privateServerEnvSnapshot(key).runtimeIdentity, given.runtimeIdentity).changed;
        } catch {
          return true; // No credentials can be given now, so the ones that it has are out of date.
        }
      },
    });

    function spawn(port: number, finish: FinishEnvironment) {
      const token = randomUUID();
      const own = { ...env, OSTREL_DASHBOARD_SESSION_TOKEN: token, OSTREL_DASHBOARD_TUI: '1' };
      addCommandSecrets(own, key);
      const words = ['serve', '--host', '127.0.0.1', '--port', String(port)];
      const server = prepareProcess({
        key,
        port,
        token,
        env: own,
        finish,
        words,
        given,
        logPath: dashboardLogPath(key),
      })();
      const { proc } = server;
      registry.add(key, server);
      privateServerByProfile.set(key, { proc, ...given });
      const forget = () => privateServerByProfile.get(key)?.proc === proc && privateServerByProfile.delete(key);
      proc.once('exit', forget).on('error', forget);
      return server;
    }
    return client;
  }

  /** Ends the profile's private server with its workers, and leaves the gateway alone. */
  async function stopPrivateServer(key: string): Promise<{ clean: boolean }> {
    ending.delete(key);
    privateServerClients.get(key)?.stop();
    privateServerClients.delete(key);
    return ending.get(key) ?? { clean: true };
  }

  function stopPrivateServersOnQuit(): Promise<{ clean: boolean }> {
    quitRequested = true;
    for (const client of privateServerClients.values()) client.cancelPendingStart();
    privateServerClients.clear();
    return endEverything();
  }

  const { givenSettings } = registry;
  return { getPrivateServerClient, stopPrivateServer, stopPrivateServersOnQuit, givenSettings };
}
