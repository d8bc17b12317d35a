import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { installEngine, listStartUpFiles } from '../../../scripts/engine-payload.ts';
import { type DashboardStatus, dashboardIdentity } from '../../shared/dashboard/status.ts';
import { beginProfileRuntimeTransition, markBackendUpdateInFlight } from '../engine-state/index.ts';
import { privateServerByProfile } from '../gateway/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { createDashboards, type Dashboards } from './dashboards.ts';
import { createDashboardHandlers } from './handlers.ts';
import { endRootWork, hasRootWork, markRootWork } from './leftover.ts';
import { waitForEngineEvent } from './private/client.ts';

const home = mkdtempSync(join(tmpdir(), 'quorvel-dashboard-'));
const resources = join(home, 'resources');
let dashboards: Dashboards;

beforeAll(async () => {
  await installEngine(home);
  await listStartUpFiles(resources);
  mkdirSync(join(home, 'profiles/work'), { recursive: true });
});

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  dashboards = createDashboards({ resources });
});

afterEach(async () => {
  expect(await dashboards.stopAllDashboards()).toEqual({ clean: true });
  expect(engineProcesses()).toEqual([]);
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

afterAll(() => rmSync(home, { recursive: true, force: true }));

/** Servers and their workers; only they run this home's interpreter. */
function engineProcesses(): string[] {
  const listing = execFileSync('ps', ['-ww', '-ax', '-o', 'pid=,args='], { encoding: 'utf8' });
  return listing.split('\n').filter((line) => line.includes(join(home, 'ostrel-agent/venv/bin/python')));
}

const pidOf = ({ connection }: DashboardStatus) => connection?.pid;

test('two requests at once share one server, which is proved ready and speaks', async () => {
  const [first, second] = await Promise.all([dashboards.startDashboard('default'), dashboards.startDashboard()]);
  expect(first).toMatchObject({ supported: true, running: true, connection: { mode: 'local' } });
  expect(first.connection).not.toHaveProperty('profile');
  expect(second.connection).toEqual({ ...first.connection, alreadyRunning: true });
  expect(engineProcesses()).toHaveLength(1);

  const log = join(home, 'dashboard-stderr.log');
  expect(first.logPath).toBe(log);
  expect(statSync(log).mode & 0o777).toBe(0o600);
  expect(readFileSync(log, 'utf8')).not.toContain(first.connection?.token);
  expect(await dashboards.hasActiveDashboardWork()).toBe(false);
  expect(await dashboards.hasActiveDashboardAdoptionWork('default')).toBe(false);
});

test('a named profile has its own server, its own log, and a status that starts nothing', async () => {
  expect(dashboards.getDashboardStatus('work')).toMatchObject({ supported: true, running: false });
  const starting = dashboards.startDashboard('work');
  expect(dashboards.hasDashboardRuntimeForAdoption('work')).toBe(true);
  expect(await dashboards.hasActiveDashboardWork()).toBe(true);
  expect(dashboards.getDashboardStatus('work').running).toBe(false);
  const { connection } = await starting;
  expect(connection).toMatchObject({ profile: 'work', logPath: join(home, 'profiles/work/dashboard-stderr.log') });
  expect(dashboards.getDashboardStatus('work').connection).toEqual({ ...connection, alreadyRunning: true });
  expect(dashboards.hasDashboardRuntimeForAdoption('default')).toBe(false);
});

test.each([
  ['exit=3', 'Quorvel dashboard exited before ready (3)'],
  ['hang', 'Timed out waiting for Quorvel dashboard: connect ECONNREFUSED', 1500],
  ['no-upgrade,ignore-term,worker', 'Quorvel dashboard chat WebSocket is unavailable (403'],
])(
  'a server that does "%s" is told of, leaves nothing behind, and the next start works',
  async (fault, reason, readyLimitMs?: number) => {
    dashboards = createDashboards({ readyLimitMs });
    vi.stubEnv('OSTREL_STANDIN', fault);
    const failed = await dashboards.startDashboard();
    expect(failed).toMatchObject({ supported: true, running: false, startupFailed: true, logPath: expect.any(String) });
    expect(failed.error).toContain(reason);
    expect(engineProcesses()).toEqual([]);

    if (readyLimitMs) dashboards = createDashboards(); // A sound server may need longer.
    vi.stubEnv('OSTREL_STANDIN', 'delay=0.3');
    expect(await dashboards.startDashboard()).toMatchObject({ running: true });
  },
);

test('a server that ignores the request to end is made to, and its workers with it', async () => {
  vi.stubEnv('OSTREL_STANDIN', 'ignore-term,worker');
  await dashboards.startDashboard();
  expect(engineProcesses()).toHaveLength(2);
  expect(await dashboards.stopDashboard()).toBe(true);
  expect(engineProcesses()).toEqual([]);
});

test('the end of the application waits for workers whose server is gone already', async () => {
  vi.stubEnv('OSTREL_STANDIN', 'worker');
  await dashboards.startDashboard();
  void dashboards.stopDashboard();
  await vi.waitFor(() => expect(dashboards.hasDashboardRuntimeForAdoption()).toBe(false), { interval: 5 });
  await dashboards.stopAllDashboards();
  expect(engineProcesses()).toEqual([]);
});

test('other credentials call for another server, the same ones for the same', async () => {
  const first = await dashboards.startDashboard();
  expect(pidOf(await dashboards.startDashboard())).toBe(pidOf(first));
  vi.stubEnv('MISTRAL_API_KEY', 'sk-a-new-one');
  expect(dashboards.dashboardProfilesNeedingRelayRestart()).toEqual(['default']);
  const second = await dashboards.startDashboard();
  expect(second.connection).not.toHaveProperty('alreadyRunning');
  expect(pidOf(second)).not.toBe(pidOf(first));
  expect(readFileSync(`/proc/${pidOf(second)}/environ`, 'utf8')).toContain('MISTRAL_API_KEY=sk-a-new-one');
});

test('nothing starts while somebody changes the engine, and an update overtakes a start', async () => {
  const lease = beginProfileRuntimeTransition('default');
  expect(await dashboards.startDashboard()).toMatchObject({ error: 'model-environment-transitioning' });
  expect(await dashboards.startDashboard(undefined, undefined, lease)).toMatchObject({ running: true });
  lease?.release();
  await dashboards.stopDashboard();

  const overtaken = dashboards.startDashboard();
  await vi.waitFor(() => expect(engineProcesses()).toHaveLength(1), { interval: 10 });
  markBackendUpdateInFlight(true);
  const error = 'Quorvel dashboard stopped before startup was confirmed';
  expect(await overtaken).toMatchObject({ running: false, startupFailed: false, error });
  expect(await dashboards.startDashboard()).toMatchObject({ error: 'Quorvel backend update in progress' });
  expect(await dashboards.startDashboardAfterBackendReplacement(() => true)).toMatchObject({ running: true });
  expect(await dashboards.startDashboardAfterBackendReplacement(() => true)).toMatchObject({ running: false });
  markBackendUpdateInFlight(false);
});

/** An application with two servers and their workers, to be killed. */
async function doomedApplication() {
  const program = `
    const { createDashboards } = await import(${JSON.stringify(join(import.meta.dirname, 'index.ts'))});
    const { startDashboard } = createDashboards();
    await Promise.all([startDashboard('default'), startDashboard('work')]);
    console.log();`;
  const application = spawn(process.execPath, ['--input-type=module', '-e', program], {
    env: { ...process.env, OSTREL_STANDIN: 'ignore-term,worker' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(application.stdout, 'data');
  expect(engineProcesses()).toHaveLength(4);
  return application;
}

test('servers and workers end with an application that is killed', async () => {
  (await doomedApplication()).kill('SIGKILL');
  await expect.poll(engineProcesses).toEqual([]);
});

test('what is left all the same ends at the next start, under any data root; a living application’s servers stay', async () => {
  const application = await doomedApplication();
  vi.stubEnv('OSTREL_HOME', join(home, 'profiles/work'));
  await dashboards.endLeftoverServers();
  expect(engineProcesses()).toHaveLength(4);

  const guard = execFileSync('pgrep', ['-P', String(application.pid), '-x', 'sh'], { encoding: 'utf8' });
  application.kill('SIGSTOP');
  process.kill(Number(guard), 'SIGKILL');
  application.kill('SIGKILL');
  await once(application, 'exit');
  expect(engineProcesses()).toHaveLength(4);
  await dashboards.endLeftoverServers();
  expect(engineProcesses()).toEqual([]);
});

test('what a command has left at work ends with its task, its agent or its root, and with no other', async () => {
  for (const works of [[], [['sales', 'a']], [['sales', 'b']], [['sales2', 'a'], ['hr']]]) {
    const env = markRootWork({ ...process.env }, ...works);
    await once(spawn(enginePaths.OSTREL_PYTHON, ['-c', 'import time; time.sleep(60)'], { env }), 'spawn');
  }
  vi.stubEnv('OSTREL_HOME', `${home}-other`);
  await endRootWork();
  expect([engineProcesses().length, await hasRootWork()]).toEqual([4, false]);
  vi.stubEnv('OSTREL_HOME', home);
  for (const [work, left] of [
    [['sales', 'a'], 3],
    [['sales'], 2],
    [['hr'], 1],
    [[], 0],
  ] as [string[], number][]) {
    expect(await hasRootWork(...work)).toBe(true);
    expect(await endRootWork(...work)).toEqual({ clean: true });
    expect([engineProcesses().length, await hasRootWork(...work)]).toEqual([left, false]);
  }
});

test('the workers of a server that dies end too', async () => {
  vi.stubEnv('OSTREL_STANDIN', 'worker');
  process.kill(Number(pidOf(await dashboards.startDashboard())), 'SIGKILL');
  await expect.poll(engineProcesses).toEqual([]);
});

test.each([
  ['takes the server’s port first', '127.0.0.1'],
  ['listens on the port beside the server', '127.0.0.2'],
])('whoever %s is told nothing, and no page is sent there', async (_, address) => {
  dashboards = createDashboards({ readyLimitMs: 2500 });
  vi.stubEnv('OSTREL_STANDIN', 'delay=1');
  const starting = dashboards.startDashboard();
  const port = await vi.waitUntil(() => /--port (\d+)/.exec(engineProcesses().join())?.[1], { interval: 10 });
  const asked = vi.fn((_request, answer) => answer.end('{}'));
  const stranger = createServer(asked).listen(Number(port), address);
  expect(await starting).toMatchObject({ running: false });
  stranger.close();
  expect(asked).not.toHaveBeenCalled();
});

test('a first prompt is proved for the live server only, and only when its program is the shipped one', async () => {
  const { connection } = await dashboards.startDashboard();
  if (!connection) throw new Error('no server');
  const claim = { profile: 'default', runtimeSessionId: '0123abcd', storedSessionId: 'stored-1', text: 'Hello' };
  const prove = (identity: string, text = 'Hello') =>
    dashboards.issueDesktopFirstSubmitProof({ ...claim, identity, text });
  const proof = prove(dashboardIdentity(connection));
  expect(proof).toMatch(/^[a-f0-9]{64}$/);
  expect(prove(dashboardIdentity(connection, 'default'))).toBe(proof);
  expect(prove(dashboardIdentity(connection), 'Hello!')).not.toBe(proof);
  expect(prove(dashboardIdentity({ ...connection, port: 1 }))).toBeNull();
  expect(prove(`${dashboardIdentity(connection)}\n`)).toBeNull();

  await dashboards.stopDashboard();
  vi.stubEnv('PYTHONPATH', '/elsewhere');
  const redirected = await dashboards.startDashboard();
  expect(redirected.connection && prove(dashboardIdentity(redirected.connection))).toBeNull();
});

test('without an engine that can run, the reason is told and names no path', async () => {
  const elsewhere = join(home, 'elsewhere');
  mkdirSync(join(elsewhere, 'ostrel-agent/venv/bin'), { recursive: true });
  writeFileSync(join(elsewhere, 'ostrel-agent/venv/bin/python'), '');
  vi.stubEnv('QUORVEL_INSTALL_HOME', elsewhere);
  const { error: reason } = await dashboards.startDashboard();
  expect(reason).toBe('spawn [local path redacted]; code=EACCES');

  vi.stubEnv('QUORVEL_INSTALL_HOME', join(home, 'nowhere'));
  const error = 'Quorvel repo not found at [local path redacted]';
  expect(await dashboards.startDashboard()).toEqual({ supported: false, running: false, startupFailed: true, error });
  expect(dashboards.getDashboardStatus()).toEqual({ supported: false, running: false, error });
});

test("the private server works for its profile alone; a new client takes a dead or stopped one's place", async () => {
  const client = dashboards.getPrivateServerClient('work');
  expect(await client.hasObservedActivity()).toBe(false);
  await Promise.all([client.start(), client.start()]);
  expect(engineProcesses().filter((line) => line.includes(' serve '))).toHaveLength(1);
  await waitForEngineEvent(client, ({ type }) => type === 'gateway.ready', 60_000);
  await expect(client.request('runtime.capabilities', {}, 60_000, 0)).rejects.toThrow('stream changed');
  const identity = client.captureRuntimeIdentity();
  expect(identity()).toMatchObject({ profile: 'work' });

  privateServerByProfile.get('work')?.proc.kill('SIGKILL');
  await expect.poll(() => dashboards.getPrivateServerClient('work')).not.toBe(client);
  expect(identity()).toBeUndefined();

  const stopped = dashboards.getPrivateServerClient('work');
  const starting = expect(stopped.start()).rejects.toThrow('stream stopped');
  stopped.cancelPendingStart();
  await starting;
  await expect(stopped.start()).rejects.toThrow('blocked by shutdown');
  expect(await dashboards.getPrivateServerClient('work').request('runtime.capabilities', {})).toHaveProperty(
    'desktop_contract',
  );

  await dashboards.stopAllDashboards();
  expect(() => dashboards.getPrivateServerClient()).toThrow('blocked by shutdown');
});

function pageStart() {
  const { local } = createDashboardHandlers({
    dashboards,
    rootUnavailable: () => false,
    getMainWindow: () => null,
    connectionSaved() {},
  });
  return local?.['start-dashboard'] as (profile: string) => Promise<DashboardStatus>;
}

test("a page's request waits for a switch of its profile, and is served after it", async () => {
  const start = pageStart();
  const lease = beginProfileRuntimeTransition('work');
  const started = start('work');
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(engineProcesses()).toEqual([]);
  lease?.release();
  expect(await started).toMatchObject({ running: true });
});

test("a page's request that queued behind the switch's own start is served too", async () => {
  const start = pageStart();
  const lease = beginProfileRuntimeTransition('work');
  const switched = dashboards.startDashboard('work', undefined, lease).finally(() => lease?.release());
  expect(await Promise.all([switched, start('work')])).toMatchObject([{ running: true }, { running: true }]);
});
