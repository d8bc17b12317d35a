/**
 * The office companion: another maker's web program, set up in the engine's home and run beside Quorvel.
 *
 * - It outlives Quorvel, so it writes to files, and a recorded pid counts only with its start time.
 * - Its server shows the engine's key to the adapter, and starts only once that is proved to have its port.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { officeChannels } from '../../bridge/channels/office.ts';
import type { Served } from '../../bridge/index.ts';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import type { KavrinResult, KavrinStatus } from '../../shared/office.ts';
import { wantGateway } from '../gateway/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { sshHost } from '../remote/index.ts';
import { failed } from './failure.ts';
import { probeHttp, probeTcp } from './probes.ts';
import { createOfficeProgram } from './program.ts';
import { findRemoteOffice } from './remote-office.ts';
import {
  adapterPortFromWsUrl,
  getKavrinPort,
  getKavrinWsUrl,
  isCloned,
  isInstalled,
  setKavrinPort,
  setKavrinWsUrl,
  writeKavrinSettings,
} from './settings.ts';
import { setupKavrin } from './setup.ts';

/** Only a program that hangs takes so long. A slow computer reads all of the office at its first start. */
const READY_MS = 180_000;
const POLL_MS = 1000;
const LISTENS_POLL_MS = 200;

interface OfficeParts {
  packaged: boolean;
  captureLease(): () => boolean;
  /** In the background; harmless when it runs. */
  startGateway(profile?: string): void;
}

type Question = () => Promise<boolean>;

const adapterPort = async () => adapterPortFromWsUrl(await getKavrinWsUrl());
const pageAnswers = async () => probeHttp(`http://127.0.0.1:${await getKavrinPort()}/office`, POLL_MS);

function createPrograms() {
  const server = createOfficeProgram({
    name: 'kavrin-dev',
    script: ['server/index', '--dev'],
    port: getKavrinPort,
    variables: async () => ({ PORT: String(await getKavrinPort()) }),
    exitFailure: (code, { PORT = '' }) => ({ code: 'server-exited', values: { code, port: PORT } }),
  });
  const adapter = createOfficeProgram({
    name: 'kavrin-adapter',
    script: ['server/quorvel-gateway-adapter'],
    port: adapterPort,
    variables: async () => ({ OSTREL_ADAPTER_PORT: String(await adapterPort()) }),
    exitFailure: (code) => ({ code: 'adapter-exited', values: { code } }),
  });
  const stopAll = async () => (await Promise.all([server.stop(), adapter.stop()])).every(Boolean);
  return { server, adapter, stopAll };
}

/** For a root that is left: its office would go on answering at the port where the next person looks for theirs. */
export const stopOffice = async () => ({ clean: await createPrograms().stopAll() });

export function createOfficeHandlers({
  packaged,
  captureLease,
  startGateway,
}: OfficeParts): Served<typeof officeChannels> {
  const repository = (!packaged && process.env.QUORVEL_OFFICE_REPOSITORY) || BUILD_SETTINGS.officeRepository;
  const { server, adapter, stopAll } = createPrograms();
  let settingUp: Promise<KavrinResult> | undefined;

  const bothRun = async () => (await server.isRunning()) && adapter.isRunning();
  const lastError = async () => (await server.error()) || adapter.error();

  async function getKavrinStatus(): Promise<KavrinStatus> {
    const [devServerRunning, adapterRunning] = await Promise.all([server.isRunning(), adapter.isRunning()]);
    const port = await getKavrinPort();
    return {
      cloned: isCloned(),
      installed: isInstalled() && !settingUp,
      devServerRunning,
      adapterRunning,
      running: devServerRunning && adapterRunning,
      port,
      portInUse: !devServerRunning && (await probeTcp(port)),
      wsUrl: await getKavrinWsUrl(),
      error: await lastError(),
      remoteUrl: null,
      remoteSource: null,
    };
  }

  async function startAll(agent?: string): Promise<KavrinResult> {
    if (!isInstalled()) return failed('not-installed');
    const profile = profileOrActive(agent);
    const taken = (await adapter.takenPort()) ?? (await server.takenPort());
    if (taken) return failed('port-taken', { port: taken });
    if (!(await startAdapter(profile))) {
      const { code, values } = (await adapter.error()) ?? { code: 'adapter-not-started' as const };
      await adapter.stop();
      const lost = await adapter.takenPort(); // somebody was quicker
      return lost ? failed('port-taken', { port: lost }) : failed(code, values);
    }
    if (await server.start(profile)) return { success: true };
    return failed('server-not-started', { port: await getKavrinPort() });
  }

  /** The server shows the engine's key to whoever listens for the adapter, so it starts only once that is the adapter. */
  async function startAdapter(profile = profileOrActive()): Promise<boolean> {
    // Both programs have the settings of the agent that they were started for, whichever is chosen since.
    if (!(await adapter.isRunning())) await writeKavrinSettings(profile);
    if (!(await adapter.start(profile))) return false;
    const end = performance.now() + READY_MS;
    while (!(await adapter.hasPort())) {
      if (performance.now() >= end || !(await adapter.isRunning())) return false;
      await wait(LISTENS_POLL_MS);
    }
    return true;
  }

  /** What didn't come up is stopped again. The wait ends early once `mayCome` is false. */
  async function startUntilReady(profile: string | undefined, isReady: Question, mayCome?: Question) {
    const started = await startAll(profile);
    if (!started.success) return started;
    for (
      const end = performance.now() + READY_MS;
      performance.now() < end && (await mayCome?.()) !== false;
      await wait(POLL_MS)
    )
      if (await isReady()) return started;
    const { code, values } = (await lastError()) ?? { code: 'not-ready' as const };
    await stopAll();
    return failed(code, values);
  }

  function startLocalStack(profile?: string): Promise<KavrinResult> {
    if (isInstalled()) {
      wantGateway(profileOrActive(profile)); // also one that its user has stopped
      startGateway(profile);
    }
    const isReady = async () => (await server.hasPort()) && (await adapter.hasPort()) && pageAnswers();
    return startUntilReady(profile, isReady, bothRun);
  }

  /** The line stays open after a failure: the chats travel on it, too. */
  async function startSshStack(profile?: string): Promise<KavrinResult> {
    try {
      await sshHost().gateways.target(profile, { fresh: true, atWish: true });
      const port = await getKavrinPort();
      return await startUntilReady(profile, async () => (await findRemoteOffice(port, '/office')) !== null);
    } catch (error) {
      return failed('said', { reason: (error as Error).message });
    }
  }

  async function getSshStatus(): Promise<KavrinStatus> {
    const [here, remoteUrl] = await Promise.all([getKavrinStatus(), getKavrinPort().then(findRemoteOffice)]);
    return remoteUrl ? { ...here, installed: true, running: true, remoteUrl, remoteSource: 'ssh' } : here;
  }

  async function getKavrinLogs(): Promise<string> {
    const logs = { 'Dev Server': await server.log(), Adapter: await adapter.log() };
    return Object.entries(logs)
      .flatMap(([name, log]) => (log ? [`=== ${name} ===\n${log}`] : []))
      .join('\n\n');
  }

  return {
    everywhere: {
      'kavrin-status': getKavrinStatus,
      'kavrin-setup': {
        fromPage(caller) {
          const current = captureLease();
          settingUp ??= setupKavrin(repository, (progress) => {
            if (current()) caller.send('kavrin-setup-progress', progress);
          }).finally(() => (settingUp = undefined));
          return settingUp;
        },
      },
      'kavrin-get-port': getKavrinPort,
      'kavrin-set-port': setKavrinPort,
      'kavrin-get-ws-url': getKavrinWsUrl,
      'kavrin-set-ws-url': setKavrinWsUrl,
      'kavrin-stop-all': stopAll,
      'kavrin-get-logs': getKavrinLogs,
      'kavrin-start-dev': async () => (await startAdapter()) && server.start(profileOrActive()),
      'kavrin-stop-dev': server.stop,
      'kavrin-start-adapter': () => startAdapter(),
      'kavrin-stop-adapter': adapter.stop,
    },
    local: { 'kavrin-start-all': startLocalStack },
    http: { 'kavrin-start-all': startAll },
    ssh: { 'kavrin-status': getSshStatus, 'kavrin-start-all': startSshStack },
  };
}
