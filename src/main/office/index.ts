/** The office companion: another maker's web program, set up in the engine's home and run beside Quorvel. */
import { setTimeout as wait } from 'node:timers/promises';
import type { officeChannels } from '../../bridge/channels/office.ts';
import type { Served } from '../../bridge/index.ts';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import type { KavrinResult, KavrinStatus } from '../../shared/office.ts';
import { probeHttp, probeTcp } from './probes.ts';
import { createOfficeProgram } from './program.ts';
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

const READY_MS = 45_000;
const POLL_MS = 1000;

interface OfficeParts {
  packaged: boolean;
  captureLease(): () => boolean;
  /** In the background; harmless when it runs. */
  startGateway(profile?: string): void;
}

const failed = (error: string): KavrinResult => ({ success: false, error });
const adapterPort = async () => adapterPortFromWsUrl(await getKavrinWsUrl());

export function createOfficeHandlers({
  packaged,
  captureLease,
  startGateway,
}: OfficeParts): Served<typeof officeChannels> {
  const repository = (!packaged && process.env.QUORVEL_OFFICE_REPOSITORY) || BUILD_SETTINGS.officeRepository;
  const server = createOfficeProgram({
    name: 'kavrin-dev',
    script: ['server/index', '--dev'],
    variables: async () => ({ PORT: String(await getKavrinPort()) }),
    exitMessage: (code, { PORT }) => `Dev server exited with code ${code}. Check if port ${PORT} is available.`,
  });
  const adapter = createOfficeProgram({
    name: 'kavrin-adapter',
    script: ['server/quorvel-gateway-adapter'],
    variables: async () => ({ OSTREL_ADAPTER_PORT: String(await adapterPort()) }),
    exitMessage: (code) => `Quorvel adapter exited with code ${code}`,
  });
  let settingUp: Promise<KavrinResult> | undefined;

  const bothRun = async () => (await server.isRunning()) && adapter.isRunning();
  const lastError = async () => (await server.error()) || adapter.error();
  const stopAll = async () => (await Promise.all([server.stop(), adapter.stop()])).every(Boolean);

  async function getKavrinStatus(): Promise<KavrinStatus> {
    const [devServerRunning, adapterRunning] = await Promise.all([server.isRunning(), adapter.isRunning()]);
    // A running office keeps the settings of the profile that it was started for.
    if (isInstalled() && !devServerRunning) await writeKavrinSettings();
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
    };
  }

  async function startAll(profile?: string): Promise<KavrinResult> {
    if (!isInstalled()) return failed('Kavrin is not installed. Please install it first.');
    await writeKavrinSettings(profile);
    if (!(await server.start())) return failed(`Failed to start dev server on port ${await getKavrinPort()}`);
    return (await adapter.start()) ? { success: true } : failed('Failed to start Quorvel adapter');
  }

  /** False at once when one of the two has ended. */
  async function waitForKavrinReady(): Promise<boolean> {
    const [port, second] = [await getKavrinPort(), await adapterPort()];
    for (const end = Date.now() + READY_MS; Date.now() < end && (await bothRun()); await wait(POLL_MS))
      if ((await probeHttp(port, '/office', POLL_MS)) && (await probeTcp(second, POLL_MS))) return true;
    return false;
  }

  async function startOfficeStack(profile?: string): Promise<KavrinResult> {
    if (isInstalled()) startGateway(profile);
    const started = await startAll(profile);
    if (!started.success || (await waitForKavrinReady())) return started;
    const reason = await lastError();
    await stopAll();
    return failed(reason || 'Office started but did not become ready in time. Check Office logs and try again.');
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
      'kavrin-start-dev': server.start,
      'kavrin-stop-dev': server.stop,
      'kavrin-start-adapter': adapter.start,
      'kavrin-stop-adapter': adapter.stop,
    },
    local: { 'kavrin-start-all': startOfficeStack },
    http: { 'kavrin-start-all': startAll },
  };
}
