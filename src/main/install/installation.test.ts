/*
 * Exercises the installation from outside, through its handlers and start-up passes, with a real
 * installer script, a built payload and files in a temporary home. `application` stands for one
 * start of the program: calling it again over the same folder shows what survives a restart. Tests
 * shape a run by rewriting the shipped files or by swapping single runtime answers, then judge it
 * mainly by the published statuses, the stamp and the folders that remain.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveMirrors } from '../../../scripts/engine-mirrors.ts';
import { buildEnginePayload } from '../../../scripts/engine-payload.ts';
import { packFactoryBundle } from '../../../scripts/factory-bundles.ts';
import type { InstallProgress } from '../../bridge/channels/install.ts';
import type { Caller } from '../../platform/types.ts';
import type { BackendUpdateStatus } from '../../shared/engine/update.ts';
import { runOstrelBackup } from '../backup/backup.ts';
import { inspectBackup } from '../backup/import.ts';
import { runOstrelDoctor } from '../diagnostics/reports.ts';
import { listProcesses } from '../processes/process-table.ts';
import { locateArtifact } from '../roots/index.ts';
import { digest } from '../shared-files/index.ts';
import { createInstallation } from './installation.ts';
import { runInstall } from './installer/run-install.ts';
import type { EngineRuntimes } from './replacement/runtimes.ts';

let folder: string;
let resources: string;
/** A check of the last test may still run, and must find nothing to do. */
let generation = 0;
const engine = (...path: string[]) => join(folder, 'home/ostrel-agent', ...path);

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'installation-'));
  resources = join(folder, 'resources');
  writeFileSync(join(folder, 'package.json'), '{"quorvelDistribution":{"schemaVersion":1,"distribution":"offline"}}');
  await buildEnginePayload(resources);
  packFactoryBundle(resources);
  writeFileSync(join(resources, 'retired-factory-v072.json'), '{}');
  locateArtifact({ application: folder, resources });
  // The helpers look for the engine under `home/ostrel-agent`, so the home has to be stubbed
  // before a test installs anything.
  vi.stubEnv('OSTREL_HOME', join(folder, 'home'));
  vi.stubEnv('QUORVEL_INSTALL_HOME', '');
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  generation += 1;
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const started: EngineRuntimes['startAfterReplacement'] = async () => ({
  supported: true,
  running: true,
  connection: { baseUrl: '', wsUrl: '', token: '', mode: 'local', pid: 1 },
});
/**
 * Leaves a log with a traceback whose last line holds a user's path, which lets a test see both
 * the choice of the reason and the redaction.
 */
const crashing: EngineRuntimes['startAfterReplacement'] = async () => {
  writeFileSync(join(folder, 'server.log'), 'Traceback\nImportError: gone in /home/ann\n');
  return { supported: true, running: false, error: 'exit 3', logPath: join(folder, 'server.log') };
};

/** One start of the application, with the real installer. */
function application(own: Partial<EngineRuntimes> = {}, work = { isUnderWay: false }) {
  const mine = generation;
  const statuses: (BackendUpdateStatus | null)[] = [];
  const runtimes: EngineRuntimes = {
    exclusive: async () => ({ clean: true }),
    stopDashboards: async () => ({ clean: true }),
    startAfterReplacement: started,
    gatewayProfiles: () => ({ profiles: ['default', 'work'], complete: true }),
    stopGateway: async () => ({ clean: true }),
    ...own,
  };
  const { handlers: served, ...installation } = createInstallation({
    resources,
    userData: folder,
    // With `mine` at 0, the end of the test raises `generation` to 1, and this application's root
    // counts as gone from then on.
    rootUnavailable: () => generation !== mine,
    getMainWindow: () => null,
    send: (channel, ...[news]) => channel !== 'backend-update' || statuses.push(news as BackendUpdateStatus) > 0,
    askPassword: async () => null,
    runtimes,
    renewGateway() {},
    isEngineNeeded: async () => work.isUnderWay,
    whenEngineIsFree: async () => {},
  });
  // `local` is spread last, else the null answers of `everywhere` would hide the self-check and
  // the engine's ref.
  const handlers = { ...served.everywhere, ...served.local };
  const heard: InstallProgress[] = [];
  const page = { gone: false, send: (_: string, progress: InstallProgress) => heard.push(progress) };
  const install = () => handlers['start-install'].fromPage(page as unknown as Caller);
  return { ...installation, runtimes, handlers, heard, statuses, install };
}

function attempts() {
  const all = join(folder, 'home/logs/backend-installs');
  return readdirSync(all).map((name) => join(all, name, 'attempt.jsonl'));
}

const shippedRef = () => JSON.parse(readFileSync(join(resources, 'engine-release.json'), 'utf8')).ref;
const stamp = () => readFileSync(engine('.quorvel-ref'), 'utf8').trim();
/**
 * The prefix also catches siblings such as `ostrel-agent.old`, so a list of one name proves that
 * no copy was left.
 */
const programFolders = () => readdirSync(join(folder, 'home')).filter((name) => name.startsWith('ostrel-agent'));

/** An engine of an older build that works. */
async function installOlderEngine() {
  // The files are those of the shipped engine; just the stamp says v0.9.6. That makes it outdated
  // for the lockstep and yet able to run.
  await application().install();
  writeFileSync(engine('.quorvel-ref'), 'v0.9.6\n');
}

/** Makes the build vouch for another installer. */
function shipInstaller(script: string) {
  // The digest is renewed with the script. The cut installer in the table below skips that step,
  // and its run ends as 'incomplete-build'.
  writeFileSync(join(resources, 'install.sh'), script);
  editRelease({ installerSha256: { 'install.sh': digest(script) } });
}

function editRelease(changes: object) {
  const file = join(resources, 'engine-release.json');
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...changes }));
}

/** As from a terminal, or by a run that was killed before its proof. */
async function runInstallerAlone() {
  const parts = { resources, setBackendSelfCheck: () => {}, observeInstallerDiagnostics: () => {} };
  // Goes past the keeper, so nothing is stopped, proved or stamped. There is no administrator
  // here, so this fits just a run that doesn't reach for one, like the offline installs in these
  // tests.
  await runInstall({ ...parts, administrator: undefined as never }, { onProgress: () => {}, lease: () => true });
}

test("a profile's backup outlives the profile", async () => {
  await application().install();
  mkdirSync(join(folder, 'home/profiles/work'), { recursive: true });
  const backup = await runOstrelBackup();
  const archive = backup.success ? backup.path : '';
  expect(dirname(archive)).toBe(join(folder, 'home/backups'));
  const inspected = await inspectBackup(archive);
  if (!inspected.success) throw new Error(inspected.error);
  expect(inspected.question).toMatchObject({ replaced: ['default', 'work'], added: [], differences: [] });
});

test('an empty home gets an engine that is whole, in seven steps', async () => {
  const { handlers, heard, install } = application();
  expect(await handlers['check-install']()).toMatchObject({ installed: false, programIncomplete: false });
  const [first, second] = await Promise.all([install(), install()]);
  expect(first).toEqual({ success: true });
  expect(second).toEqual({ success: false, error: 'backend-update-in-progress' });
  // A Set keeps the order of first appearance, so repeated notices of a step collapse and the
  // order is still checked. `stage` wins where a notice has one.
  expect([...new Set(heard.map(({ step, stage }) => stage ?? step))]).toEqual([
    'preparing',
    1,
    2,
    3,
    4,
    5,
    6,
    7,
    'starting',
  ]);
  expect(stamp()).toBe(shippedRef());
  expect(await handlers['verify-install']()).toBe(true);
  expect(handlers['backend-self-check']()).toMatchObject({ state: 'complete', issues: [] });
  expect(await handlers['check-install']()).toMatchObject({ installed: true, verified: true });
  expect(await runOstrelDoctor()).toContain('Ostrel 0.9.7');

  rmSync(engine('ostrel_cli/routes_chat.py'));
  appendFileSync(engine('ostrel_cli/access.py'), '\nfrom .config import gone_in_this_version\n');
  expect(await handlers['verify-install'](true)).toBe(false);
  const issues = [
    { category: 'mixed_tree', module: 'ostrel_cli.access' },
    { category: 'mixed_tree', module: 'ostrel_cli.web_server' },
  ];
  expect(handlers['backend-self-check']()).toMatchObject({ state: 'complete', issues });
});

test('an installer without notes replaces its own engine and another, and nothing of them is kept', async () => {
  const shipped = readFileSync(join(resources, 'install.sh'), 'utf8');
  // Cuts two lines out of the script: the one that echoes the ref and the one that handles
  // `.installed-files`. The replacement must then manage without either note.
  const noteless = shipped.replace(/^echo "\$ref" .*\n/m, '').replace(/^ +shutil.*\.installed-files.*\n/m, '');
  await installOlderEngine();
  shipInstaller(noteless);
  for (const ref of ['v1.0.0', 'v1.1.0']) {
    editRelease({ ref });
    // A new application each round meets the engine of the round before: the stamp goes from
    // v0.9.6 to v1.0.0, then to v1.1.0.
    const { runBackendLockstep, statuses } = application();
    await runBackendLockstep();
    expect([statuses.at(-1)?.state, stamp(), programFolders()]).toEqual(['done', ref, ['ostrel-agent']]);
  }
  rmSync(engine(), { recursive: true });
  expect(await application().install()).toEqual({ success: true });

  // In its place, over the notes of an installer that leaves some.
  shipInstaller(shipped);
  await application().install();
  shipInstaller('echo "# newer" >> "$OSTREL_INSTALL_DIR/ostrel_cli/main.py"');
  expect(await application().install()).toEqual({ success: true });
  shipInstaller('true');
  // `shipInstaller` leaves the ref at v1.1.0, so this run has nothing newer to bring. The same
  // idle script over an engine stamped v0.9.6 fails as 'not-replaced' in the table below.
  expect(await application().install()).toEqual({ success: true });
});

const damagePayload = () => appendFileSync(join(resources, 'offline-payload/files/tui_gateway/server.py'), '#');

// Each row gives a name, a way to spoil the build, the runtime answers that differ, and the
// expected code. Writing to `/dev/full` fails for lack of space on Linux. The `mv` row leaves no
// engine in its place before it fails, so the old one has to be brought back.
test.each<[string, () => unknown, Partial<EngineRuntimes>, string]>([
  ['a damaged payload', damagePayload, {}, 'payload-damaged'],
  ['a cut installer', () => writeFileSync(join(resources, 'install.sh'), ''), {}, 'incomplete-build'],
  ['an installer that does nothing', () => shipInstaller('true'), {}, 'not-replaced'],
  ['a full disk', () => shipInstaller('echo x > /dev/full'), {}, 'disk-full'],
  [
    'an installer that ends between its renames',
    () => shipInstaller('mv "$OSTREL_INSTALL_DIR"{,.old}; exit 1'),
    {},
    'installer-failed',
  ],
  ['an engine that does not start', () => {}, { startAfterReplacement: crashing }, 'startup-failed'],
  [
    'another instance',
    () => {},
    { exclusive: async () => ({ clean: false, cause: 'other-desktop-alive' }) },
    'backend-runtime-not-clean',
  ],
])('%s, twice, leaves the old engine', async (_, spoil, runtimes, error) => {
  await installOlderEngine();
  spoil();
  // Starts 0 and 1 end in 'error' and start 2 in 'blocked', though each has a new application, so
  // the count of failures has to outlast one. The old engine must be in place after each of them.
  for (let start = 0; start < 3; start++) {
    const { runBackendLockstep, statuses } = application(runtimes);
    await runBackendLockstep();
    expect(statuses.at(-1)).toMatchObject({ state: start < 2 ? 'error' : 'blocked', error });
    expect([stamp(), programFolders()]).toEqual(['v0.9.6', ['ostrel-agent']]);
  }
});

test('work that begins while an update is being prepared is not cut off, but the user’s own wish counts at once', async () => {
  await installOlderEngine();
  const work = { isUnderWay: false };
  const stopped: boolean[] = [];
  async function exclusive() {
    stopped.push(work.isUnderWay);
    return { clean: true };
  }
  const { runBackendLockstep, statuses, install } = application({ exclusive }, work);
  work.isUnderWay = true;
  const updated = runBackendLockstep();
  // Waits until the pass has published null while work is under way, and then lets the work end;
  // otherwise the pass might not have met the work at all.
  await vi.waitUntil(() => statuses.includes(null));
  work.isUnderWay = false;
  await updated;
  // The set equals {false}: `exclusive` was reached at least once, and not while work was under
  // way.
  expect([statuses.at(-1)?.state, stamp(), new Set(stopped)]).toEqual(['done', shippedRef(), new Set([false])]);

  work.isUnderWay = true;
  expect(await install()).toEqual({ success: true });
});

test('why a first engine does not start is told and recorded, and it gets no stamp', async () => {
  const reason = 'ImportError: gone in [local path redacted]';
  expect(await application({ startAfterReplacement: crashing }).install()).toEqual({
    success: false,
    error: 'startup-failed',
    reason,
  });
  expect(existsSync(engine('.quorvel-ref'))).toBe(false);
  expect(readFileSync(`${attempts()[0]}`, 'utf8')).toContain(reason);
});

test('what the user added or changed in the program folder is set aside, and nothing else', async () => {
  await installOlderEngine();
  writeFileSync(engine('plugins/mine.py'), 'mine');
  appendFileSync(engine('ostrel_cli/doctor.py'), '# mine');
  const outcome = await application().install();
  const keptAt = outcome.success ? `${outcome.keptAt}` : '';
  // The listing must match exactly. The stamp that `installOlderEngine` rewrote was changed after
  // the install as well, yet it doesn't count as the user's change.
  expect(readdirSync(keptAt, { recursive: true }).sort()).toEqual([
    'ostrel_cli',
    'ostrel_cli/doctor.py',
    'plugins',
    'plugins/mine.py',
  ]);
  expect(programFolders()).toHaveLength(2);
});

test.each([
  ['is proved and stamped', started, 'done'],
  ['gives way to the one before', crashing, 'error'],
])('an engine that a killed run left unproved %s', async (_, startAfterReplacement, state) => {
  await installOlderEngine();
  await runInstallerAlone();
  await runInstallerAlone(); // must not push the last working one out
  mkdirSync(join(folder, 'home/profiles/work'), { recursive: true });
  const { settleReplacement, statuses } = application({ startAfterReplacement });
  await settleReplacement();
  // The engine is started before it is stamped: success gives it the shipped ref, and a crash
  // brings back the copy stamped v0.9.6.
  expect(statuses.map((status) => status?.state)).toEqual(['running', state]);
  expect(stamp()).toBe(state === 'done' ? shippedRef() : 'v0.9.6');
  expect(programFolders()).toEqual(['ostrel-agent']);
});

test('a missing engine is back before the start waits for anything', async () => {
  await installOlderEngine();
  renameSync(engine(), `${engine()}.old`);
  const settled = application().settleReplacement();
  // Read before any await: the put-back has to happen in the synchronous part of
  // `settleReplacement`, and an await ahead of it would fail here.
  expect(stamp()).toBe('v0.9.6');
  await settled;
});

test('an engine from the terminal is not fetched a second time', async () => {
  await runInstallerAlone();
  // From here the installer fails if it is run, so 'done' proves that the engine already there was
  // adopted.
  shipInstaller('exit 1');
  const { runBackendLockstep, statuses } = application();
  await runBackendLockstep();
  expect([statuses.at(-1)?.state, stamp()]).toEqual(['done', shippedRef()]);
});

test('quitting ends the installer, and is no failed attempt', async () => {
  await installOlderEngine();
  // The script leaves a background child and writes down its pid, so the test can tell whether the
  // child ends too, not just the shell.
  shipInstaller('sleep 100 & echo $! > "$OSTREL_HOME/pid"; wait');
  const { runBackendLockstep, abandonReplacement } = application();
  const pass = runBackendLockstep();
  const pid = () => readFileSync(join(folder, 'home/pid'), 'utf8').trim();
  // The shell creates the file before `echo` fills it, so existence alone could give a blank pid.
  await vi.waitUntil(() => existsSync(join(folder, 'home/pid')) && pid());
  await abandonReplacement();
  await pass;
  expect((await listProcesses())?.map((row) => row.pid)).not.toContain(Number(pid()));
  const { attempts, lastError } = JSON.parse(readFileSync(join(folder, 'home/.update-state.json'), 'utf8'));
  expect([attempts, lastError]).toEqual([0, undefined]);
});

test('what the installer prints is told and recorded without its secrets', async () => {
  // The secret arrives in two writes, `TOKEN=hush` and then `hush` with the line's end, so a
  // filter that treated them apart would let the second through. The 20000 numbers put the
  // batching of progress to the test, and the kill ends the shell without an exit code.
  const printed = 'printf "TOKEN=hush"; sleep 0.05; printf "hush\\nfine\\n"; seq 20000; kill -9 $$';
  shipInstaller(printed);
  const { heard, install } = application();
  expect(await install()).toMatchObject({ success: false });
  const log = heard.at(-1)?.log;
  expect(log).toMatch(/\[installer output redacted\]\nfine\n1\n2\n.*\n20000\n$/s);
  expect(heard.length, 'a record for every line would choke the window').toBeLessThan(1000);
  const [record] = attempts();
  expect(statSync(`${record}`).mode & 0o777).toBe(0o600);
  expect(readFileSync(`${record}`, 'utf8')).not.toContain('hush');
  expect(readFileSync(`${record}`, 'utf8')).toContain('"cause":"installer-failed"');
});

test('the online distribution gets its engine from the second mirror when the first is broken', async () => {
  rmSync(resources, { recursive: true });
  writeFileSync(join(folder, 'package.json'), '{"quorvelDistribution":{"schemaVersion":1,"distribution":"online"}}');
  const mirrors = await serveMirrors(resources);
  const parts = {
    resources,
    administrator: {
      precacheSudoCredentials: async () => ({ cancelled: false, ok: true, stop: () => {} }),
      // The password bridge fails on purpose; the log below must show that this is told and that
      // the install still reaches step 7.
      setupAskpass: () => Promise.reject(new Error('no bridge')),
    },
    setBackendSelfCheck: () => {},
    observeInstallerDiagnostics: () => {},
  };
  let log = '';
  const onProgress = (progress: InstallProgress) => {
    log = progress.log;
  };
  await runInstall(parts, { onProgress, lease: () => true });
  expect(log).toMatch(/access granted\n\n\[askpass\] .* password bridge: no bridge\n(?:.*\n)+== 7\/7/);
  expect(existsSync(engine('ostrel'))).toBe(true);
  mirrors.close();
});
