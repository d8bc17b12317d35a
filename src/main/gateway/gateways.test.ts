/*
 * Drives real engine processes through the object that `createGateways` returns, and judges by its
 * answers, by the processes found under one temporary folder, and by the JSON records in the
 * profile folder. The engine is installed there once, while each test enters a fresh root with a
 * profile `work`. `gateways`, `standing` and `strangers` are shared by the tests: `beforeEach`
 * sets the first two anew, and `afterEach` ends the keeper before the processes. Tests rewrite
 * records to stage an earlier run or a foreign owner, and set `OSTREL_STANDIN` before a start to
 * choose how that process misbehaves.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { endProcessesIn, engineProcessesIn } from '../../../tests/machine.ts';
import { reservePorts } from '../../../tests/ports.ts';
import { rootTransition } from '../accounts/index.ts';
import { setEnvValue } from '../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { gatewayOwnershipProbe, pidIsAlive } from '../processes/index.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { gatewayArguments, isGatewayCommandLine } from './command.ts';
import { createGateways, type Gateways } from './gateways.ts';
import { createHandlers } from './handlers.ts';
import { gatewaySettings } from './ownership/owner.ts';
import { getProfilePort } from './ports.ts';
import { gatewayWish, noteWish } from './records/notes.ts';

/**
 * `running` and `endProcessesIn` look for processes by this folder, and the roots of the tests lie
 * in it too, so removing it at the end takes everything along.
 */
const folder = mkdtempSync(join(tmpdir(), 'quorvel-gateways-'));
/**
 * Expectations count on from `first`, as in `first + 1` and `first + 2`, so a test needs the
 * numbers that follow it as well.
 */
const ports = await reservePorts();
const strangers: ChildProcess[] = [];
/**
 * Replaced in the middle of a test to stand for a new run. Helpers must therefore read it when
 * they are called and not hold on to an earlier object.
 */
let gateways: Gateways;
/** Of the run whose keeper is at work. */
let standing = { isOver: false, leave: async () => {} };

// One installation serves all the tests, so no test may alter it.
beforeAll(() => installEngine(folder));
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vi.stubEnv('QUORVEL_INSTALL_HOME', folder);
  vi.stubEnv('OSTREL_DESKTOP_DEFAULT_API_PORT', String(ports.first));
  enterNewRoot();
  gateways = createGateways();
  standing = { isOver: false, leave: async () => {} };
});
afterEach(async () => {
  // The keeper asks for `isOver` through a closure, so it is set before `leave`. Processes are
  // ended only after `leave` has settled, because a keeper still at work could start another one
  // behind this cleanup.
  standing.isOver = true;
  await standing.leave();
  // `splice(0)` empties the list while it is walked, so the next test doesn't find processes that
  // are already ended.
  for (const stranger of strangers.splice(0)) stranger.kill();
  await endProcessesIn(folder);
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});
afterAll(() => {
  ports.release();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The variable is set first, since `profileHome` has to lead into the new root when the folder is
 * made.
 */
function enterNewRoot(): void {
  vi.stubEnv('OSTREL_HOME', mkdtempSync(join(folder, 'root-')));
  mkdirSync(profileHome('work'), { recursive: true });
}

/**
 * The first record describes the gateway process: `pid`, `start_time`, `kind`, `argv`,
 * `ostrel_home`. The second describes who answers for it: `desktopPid`, `desktopStartTime`,
 * `startedPid`, `port`, `settings`.
 */
const [PID, OWNER] = ['gateway.pid', 'gateway.desktop-owner.json'];
const file = (name: string) => join(profileHome('work'), name);
const read = (name: string) => JSON.parse(readFileSync(file(name), 'utf8'));
/**
 * Merges into what is there, so the record has to exist. A field given as `undefined` is dropped
 * by `JSON.stringify`, which is how tests take `settings` out.
 */
const change = (name: string, fields: object) =>
  writeFileSync(file(name), JSON.stringify({ ...read(name), ...fields }));
/**
 * Looks afresh at each call and counts workers too: a gateway with one worker gives two pids.
 * Strangers don't appear in it.
 */
const running = () => engineProcessesIn(folder).map(({ pid }) => pid);
/**
 * The object is held in `own` because `nextRun` replaces `standing`: the keeper of the earlier run
 * must go on seeing its own `isOver` as true, not the false of its successor.
 */
function keep(run = gateways): void {
  const own = standing;
  own.leave = run.leaveGateways;
  void run.keepGateways(() => own.isOver);
}
/** As after a kill: what the one before was at is left. */
function nextRun(): void {
  standing.isOver = true;
  // Not awaited, so the earlier run may still be finishing something when the next one begins.
  void standing.leave();
  standing = { isOver: false, leave: async () => {} };
  // The record names this test process, which lives on. A start time of 1 can't be its own, so the
  // owner passes for a process that has ended and the new run may take over.
  if (existsSync(file(OWNER))) change(OWNER, { desktopStartTime: 1 });
  gateways = createGateways();
  keep();
}
const start = (timeoutMs?: number) => gateways.startGatewayDetailed('work', timeoutMs);

/** Some other program, here under a name that says nothing of this project. */
async function stranger(program = 'setInterval(() => {}, 1000); console.log()') {
  // `argv0` replaces the full path in the command line with a bare `node`.
  const proc = spawn(process.execPath, ['-e', program], { argv0: 'node' });
  strangers.push(proc);
  let heard = '';
  proc.stderr.on('data', (text) => (heard += text));
  // The programs print a line once they are up, so the caller gets a process that is already
  // running or, for the squatter, already listening.
  await once(proc.stdout, 'data');
  const pid = proc.pid ?? 0;
  return { proc, pid, start: Number(await gatewayOwnershipProbe.getProcessStartIdentity(pid)), heard: () => heard };
}

/**
 * The port is worked out when this is called, so a test that configures another port has to write
 * it beforehand. The url and headers of each request go to stderr, where `heard` collects them.
 */
const squatter = () =>
  stranger(`require('http').createServer((asked, answer) => { console.error(asked.url, asked.headers); answer.end() })
    .listen(${getProfilePort('work')}, '127.0.0.1', () => console.log())`);

describe('starting', () => {
  test('ends with a root that is being left, though the gateway has no record yet', async () => {
    vi.stubEnv('OSTREL_STANDIN', 'hang');
    gateways.startGateway('work');
    await expect.poll(running).toHaveLength(1);
    rootTransition.relaunchPending = true;
    // This flag belongs to a module and outlives the test. It is put back even when an expectation
    // fails, or later starts would be refused as well.
    onTestFinished(() => {
      rootTransition.relaunchPending = false;
    });
    const began = performance.now();
    await gateways.whenGatewaysGiveWay();
    expect(performance.now() - began).toBeLessThan(15_000);
    // The start is asked for after the gateway has given way, and has to be refused while the flag
    // stands, without leaving a process.
    expect([(await start()).success, running()]).toEqual([false, []]);
  });

  test('once, however many ask; the next run adopts it when its owner has ended, and not before', async () => {
    gateways.startGateway('work');
    const [first, second] = await Promise.all([start(), start()]);
    expect(first).toMatchObject({ success: true, running: true, logPath: file('gateway-stderr.log') });
    // `toBe` compares identity: both callers get the very same result object, hence one shared
    // start and not two equal ones.
    expect(second).toBe(first);
    const { pid, start_time } = read(PID);
    expect(running()).toEqual([pid]);
    expect(await gatewayOwnershipProbe.getProcessStartIdentity(pid)).toBe(start_time);
    expect(await gateways.chatApiReadyProbe('work')).toBe(true);
    expect(await gateways.hasActiveRootGatewayWork()).toBe(false);
    expect(await gateways.managedRuntimeNeedsRelayRestart('work')).toBe(false);

    // A live process with its true start time now stands in the record as owner, so the new
    // `gateways` meets a gateway that belongs to somebody else. Start, stop, restart and recovery
    // must each be refused.
    const owner = await stranger();
    const settings = { keys: 'k', messengers: 'm', proxy: 'p', secrets: {} };
    change(OWNER, { desktopPid: owner.pid, desktopStartTime: owner.start, settings });
    gateways = createGateways();
    expect(await start()).toMatchObject({ success: false, running: true, code: 'owner-alive' });
    expect(await gateways.stopGatewayAndWaitResult('work')).toEqual({ clean: false, cause: 'owner-alive' });
    expect(await gateways.restartGateway('work')).toBe(false);
    expect(await gateways.startGatewayWithRecovery('work')).toBe(false);

    owner.proc.kill();
    // The exit is awaited because a signal only asks for the end; until then the owner may still
    // count as alive.
    await once(owner.proc, 'exit');
    expect(await start()).toEqual({ success: true, running: true, alreadyRunning: true, code: 'owned' });
    // Taking over changes the owner in the record but keeps `settings`, which tell what the
    // running process was started with. Were they worked out anew, the invented `k`, `m` and `p`
    // would be gone.
    expect([read(OWNER).desktopPid, gatewaySettings('work')]).toEqual([process.pid, settings]);
    expect(await gateways.runningGatewayProfiles()).toEqual(['work']);
    expect(running()).toEqual([pid]);
  });

  test('one that the last run left says what it does also when the key has changed since', async () => {
    await start();
    change(OWNER, { desktopStartTime: 1 });
    // The gateway is already running, so the key it took at its start now differs from the one in
    // the profile.
    setEnvValue('API_SERVER_KEY', 'another', 'work');
    gateways = createGateways();
    expect(await gateways.isGatewayAtWork('work')).toBe(false);
  });

  test('a gateway that went down with the machine, or a private server at rest, is no work', async () => {
    // Only the one method this question needs is supplied, and the cast covers the rest. A client
    // that is merely present must not count as work.
    gateways.privateServerClients.set('default', { hasObservedActivity: async () => false } as never);
    expect(await gateways.hasActiveRootGatewayWork(false, 'default')).toBe(false);
    await start();
    // SIGKILL gives the process no chance to tidy up, so the new `gateways` meets records that
    // name a dead pid.
    process.kill(read(PID).pid, 'SIGKILL');
    await expect.poll(running).toEqual([]);
    gateways = createGateways();
    expect(await gateways.hasActiveRootGatewayWork()).toBe(false);
  });

  test('what is not proved to be ours is refused, and gets no signal', async () => {
    await start();
    const { pid } = read(PID);
    // Each case spoils one field of one record and names the cause expected for it; `version: 3`,
    // for instance, has to give `ownership-drift`.
    const cases: [name: string, fields: object, code: string][] = [
      [PID, { kind: 'other' }, 'pid-record-invalid'],
      [PID, { ostrel_home: folder }, 'home-mismatch'],
      [PID, { argv: ['ostrel', '-p', 'play', 'gateway'] }, 'profile-mismatch'],
      [OWNER, { version: 3 }, 'ownership-drift'],
      [OWNER, { profile: 'play' }, 'ownership-drift'],
    ];
    for (const [name, fields, cause] of cases) {
      // Kept as raw bytes and written back after the refusal, so that the next case starts from a
      // valid pair of records and fails for its own field alone.
      const before = readFileSync(file(name));
      change(name, fields);
      expect(await gateways.stopGatewayAndWaitResult('work')).toEqual({ clean: false, cause });
      writeFileSync(file(name), before);
    }
    expect(running()).toEqual([pid]);

    // A record without the profile is proved by the live command line; a set clock moves every start alike.
    const start_time = read(PID).start_time + 360_000;
    change(PID, { argv: ['ostrel', 'gateway'], start_time });
    // The same 360,000 is added to all three recorded starts, so gateway and desktop are off by an
    // equal amount. Moved alone, as `nextRun` does it, `desktopStartTime` makes the owner look
    // gone.
    change(OWNER, { gatewayStartTime: start_time, desktopStartTime: read(OWNER).desktopStartTime + 360_000 });
    expect(await gateways.claimGatewayOwnership('work')).toEqual({ controllable: true, code: 'owned', pid });
  });

  test('a stranger on the port is left alone and told nothing: the gateway takes the next one', async () => {
    keep();
    const port = ports.first + 1;
    // Comes before the squatter, which takes the port that `getProfilePort` reads from here. With
    // that one occupied, the owner record has to show `port + 1`.
    writeFileSync(file('config.yaml'), `platforms: {api_server: {extra: {port: ${port}}}}\n`);
    const { pid, heard } = await squatter();
    // Something does listen and answer on the port, so an answer by itself must not pass for a
    // ready gateway.
    expect(await gateways.chatApiReadyProbe('work')).toBe(false);
    expect(await gateways.claimGatewayOwnership('work')).toEqual({ controllable: true, code: 'not-running' });
    expect(await start()).toMatchObject({ success: true });
    expect(read(OWNER).port).toBe(port + 1);
    expect(await gateways.chatApiReadyProbe('work')).toBe(true);
    expect(await gateways.restartGateway('work')).toBe(true);
    expect(await gateways.stopGatewayAndWaitResult('work')).toEqual({ clean: true, cause: 'retired' });
    expect(pidIsAlive(pid)).toBe(true);
    // By now the probes, the start, the restart and the stop have all run; none may have sent the
    // squatter an authorization header.
    expect(heard()).not.toMatch(/authorization/i);
  });

  test('the default gateway returns to its own port once that is free; an engine of another home is a stranger', async () => {
    keep();
    // The default profile keeps its records in the root itself, not in a folder below `profiles`,
    // so `read` can't be used for it.
    const portOf = () => JSON.parse(readFileSync(join(enginePaths.OSTREL_HOME, OWNER), 'utf8')).port;
    const startDefault = () => gateways.startGatewayDetailed('default');
    const elsewhere = {
      ...process.env,
      OSTREL_HOME: mkdtempSync(join(folder, 'own-')),
      API_SERVER_PORT: `${ports.first}`,
    };
    const engine = spawn(enginePaths.OSTREL_PYTHON, gatewayArguments('default'), { env: elsewhere, stdio: 'ignore' });
    // Waits until the foreign engine holds the port. Otherwise the default gateway could get there
    // first and nothing would be displaced.
    await expect.poll(() => gatewayOwnershipProbe.getListeningPids(ports.first)).toEqual([engine.pid]);
    writeFileSync(
      join(enginePaths.OSTREL_HOME, 'config.yaml'),
      `platforms: {api_server: {extra: {port: ${ports.first}}}}\n`,
    );
    expect(await startDefault()).toMatchObject({ success: true });
    // `first` is occupied, so the default gateway moves to `first + 1`, and `work` has to make
    // room by going to `first + 2`.
    expect([portOf(), getProfilePort()]).toEqual([ports.first + 1, ports.first + 1]);
    expect(getProfilePort('work')).toBe(ports.first + 2);
    // A new object remembers nothing of the start, so it has to find the port that was really
    // taken from what is on disk.
    expect(await createGateways().chatApiReadyProbe('default')).toBe(true);

    engine.kill();
    // The port is free only once the process has gone; a restart before that would have to stay on
    // `first + 1`.
    await once(engine, 'exit');
    expect(await gateways.restartGateway('default')).toBe(true);
    expect(portOf()).toBe(ports.first);
  });

  test('of two applications on one root the first has the gateway, and keeps it', async () => {
    const runs = [gateways, createGateways()];
    // Both ask at the same moment, so either may win. Sorting puts `false` before `true`, which
    // makes the expectation independent of the winner.
    const results = await Promise.all(runs.map((run) => run.startGatewayDetailed('work')));
    expect(results.map(({ success }) => success).sort()).toEqual([false, true]);
    // Brings the winner to the front, since the rest of the test is about who has the gateway and
    // not about who was created first.
    const [first, second] = results[0]?.success ? runs : runs.toReversed();
    keep(first);
    expect(await first?.restartGateway('work')).toBe(true);
    expect(await second?.startGatewayDetailed('work')).toMatchObject({ running: true, code: 'owner-alive' });
    expect(await second?.restartGateway('work')).toBe(false);
    expect(running()).toEqual([read(PID).pid]);
    // The winner leaves before its stop, so its keeper doesn't bring the gateway back and the
    // second application finds the place free.
    await first?.leaveGateways();
    expect(await first?.queueGatewayStop('work')).toBe(true);
    expect(await second?.startGatewayDetailed('work')).toMatchObject({ success: true });
  });

  test('a record whose pid is another program’s by now is no gateway', async () => {
    const other = await stranger();
    const record = { pid: other.pid, kind: 'ostrel-gateway', argv: ['-p', 'work', 'gateway'], ostrel_home: file('') };
    // Three leftovers that name a live but foreign process: a bare number, and records whose start
    // is 1 and 100 earlier than the real one. Even a difference of 1 has to tell the two processes
    // apart.
    for (const left of [other.pid, ...[1, 100].map((by) => ({ ...record, start_time: other.start - by }))]) {
      writeFileSync(file(PID), JSON.stringify(left));
      expect(await gateways.isGatewayRunning('work')).toBe(false);
    }
    expect(await start()).toMatchObject({ success: true });
    expect(pidIsAlive(other.pid)).toBe(true);
  });

  // Faults are joined by commas, so the third process records itself late, ignores the request to
  // end and has a worker as well. The first ends by itself within its limit, while the other two
  // have to be cut off by theirs.
  test.each([
    ['exit=3', 30_000, 'owner-unknown'],
    ['hang', 700, 'owner-unknown'],
    ['late-record=60,ignore-term,worker', 2500, 'owner-unknown'],
  ])('a gateway that does "%s" leaves nothing behind', async (fault, timeoutMs, code) => {
    vi.stubEnv('OSTREL_STANDIN', fault);
    expect(await start(timeoutMs)).toMatchObject({ success: false, running: false, code });
    // Asked once and not polled: by the time the start has reported its failure, the process and
    // its workers must be gone already.
    expect(running()).toEqual([]);
    expect(gateways.gatewayRootRetirementState('work')).toBe('none');
  });

  test('one that a killed run left on its way up is adopted, not doubled, also when looks run out of time', async () => {
    // Makes each odd look come back with nothing, as if it had run out of time, and lets each even
    // one through: the first gives null, the second the real pids, the third null again. Null must
    // not be read as a free port.
    let looks = 0;
    gateways = createGateways({
      ...gatewayOwnershipProbe,
      getListeningPids: async (...asked) => (++looks % 2 ? null : gatewayOwnershipProbe.getListeningPids(...asked)),
    });
    // This environment is copied before the stub below changes the fault, so the orphan only
    // records itself late. It is given its port here because it is spawned directly, without a
    // start by `gateways`.
    const env = { ...process.env, API_SERVER_PORT: String(getProfilePort('work')), OSTREL_STANDIN: 'late-record=0.5' };
    const orphan = spawn(enginePaths.OSTREL_PYTHON, gatewayArguments('work'), { env, stdio: 'ignore' });
    vi.stubEnv('OSTREL_STANDIN', 'hang'); // However slow the other one is, it gets the port.
    expect(await start()).toMatchObject({ success: true, alreadyRunning: true });
    expect(running()).toEqual([orphan.pid]);
  });

  test.each(['start', 'stop'])('one that hangs since the last run began it ends at the next %s', async (what) => {
    vi.stubEnv('OSTREL_STANDIN', 'hang');
    void start();
    // `startedPid` in the owner record shows that the process exists and has been noted, although
    // it has written no record itself.
    await expect.poll(() => existsSync(file(OWNER)) && read(OWNER).startedPid).toBeTruthy();
    const [hung] = running();
    await gateways.isGatewayAtWork('work');
    vi.stubEnv('OSTREL_STANDIN', '');
    // Both fields have to change: the run that began the start is still in this process, and the
    // record must look as if it came from another one.
    change(OWNER, { desktopStartTime: 1, ownerInstanceId: 'before' });
    gateways = createGateways();
    // Either way the hung process has to go. A stop leaves nothing, while a start leaves exactly
    // the one process that the pid record names.
    if (what === 'stop') expect(await gateways.stopGatewayForGood('work')).toBe(true);
    else expect(await start()).toMatchObject({ success: true });
    expect(running()).toEqual(what === 'stop' ? [] : [read(PID).pid]);
    expect(running()).not.toContain(hung);
  });

  test('not while somebody else changes the engine, and not for a profile that is gone', async () => {
    // Whoever holds the lease may change the engine. A start without it is refused, and the same
    // start passes once the lease is handed in.
    const lease = beginProfileRuntimeTransition('work');
    expect(await start()).toMatchObject({ error: 'model-environment-transitioning' });
    expect(await gateways.startGatewayDetailed('work', undefined, undefined, { lease })).toMatchObject({
      success: true,
    });
    // The refusal must come before anything is ended, since a gateway stopped here couldn't be
    // started again while the lease is held.
    expect(await gateways.restartGateway('work')).toBe(false);
    expect(running()).toHaveLength(1);
    lease?.release();
    expect(await gateways.startGatewayDetailed('deleted')).toMatchObject({ success: false });
    // A start for an unknown profile must not bring its folder into being by writing logs or
    // records there.
    expect(existsSync(profileHome('deleted'))).toBe(false);
  });
});

describe('stopping and restarting', () => {
  test('a gateway and workers that ignore the request are made to end, and the records go', async () => {
    vi.stubEnv('OSTREL_STANDIN', 'ignore-term,worker');
    await start();
    // The gateway and its worker. Both ignore the request to end, so a stop that looked after the
    // gateway alone would leave one behind.
    expect(running()).toHaveLength(2);
    expect(await gateways.queueGatewayStop('work')).toBe(true);
    expect(running()).toEqual([]);
    expect(gateways.hasTrackedGatewayForInstall('work')).toBe(false);
  });

  test('a gateway is let take leave of its messengers', async () => {
    vi.stubEnv('OSTREL_STANDIN', 'slow-end=1');
    await start();
    expect(await gateways.queueGatewayStop('work')).toBe(true);
    // A gateway cut off in the middle of its slow end would not have got as far as noting
    // `stopped`.
    expect(read('gateway_state.json').gateway_state).toBe('stopped');
  });

  test('one that ended by itself, as with the computer, is still wanted; a copy, and one that never came up, is not', async () => {
    // New gateways are created for each question, so the answer rests on what is on disk and not
    // on what the starting run remembers.
    const wanted = () => Promise.all(['work', 'copy'].map((profile) => createGateways().isGatewayWanted(profile)));
    vi.stubEnv('OSTREL_STANDIN', 'exit=3');
    expect(await start()).toMatchObject({ success: false });
    expect(await wanted()).toEqual([false, false]);
    vi.stubEnv('OSTREL_STANDIN', '');
    await start();
    // The copy takes the records along, and these still speak of the gateway of `work`. They must
    // not make `copy` wanted.
    cpSync(profileHome('work'), profileHome('copy'), { recursive: true });
    process.kill(read(PID).pid, 'SIGTERM');
    await expect.poll(running).toEqual([]);
    await expect.poll(() => gateways.isGatewayRunning('work')).toBe(false);
    expect(await wanted()).toEqual([true, false]);
  });

  test('whatever ends a gateway, it comes back, also with the next run; what its user stops, nobody else starts', async () => {
    const isUp = () => expect.poll(running).toHaveLength(1);
    await start();
    // No keeper is at work yet, so the gateway stays down until `nextRun` brings one.
    expect(await gateways.queueGatewayStop('work')).toBe(true);
    expect(running()).toEqual([]);
    nextRun();
    await isUp();
    const [first] = running();
    expect(await gateways.queueGatewayStop('work')).toBe(true);
    // With the keeper at work, the same stop is only a pause: the old pid goes, and another one
    // takes its place.
    await expect.poll(running).not.toContain(first);
    await isUp();

    // The pause is left waiting on purpose. It would bring the gateway back at its end, and the
    // stop for good has to win over that.
    const pause = gateways.queueGatewayStop('work');
    expect(await gateways.stopGatewayForGood('work')).toBe(true);
    await pause;
    nextRun();
    // A plain start, a detailed one and a restart all have to respect the stop, also in a new run.
    // Only `wantGateway` lifts it.
    gateways.startGateway('work');
    expect(await start()).toMatchObject({ success: false, error: 'gateway-stopped' });
    expect(await gateways.restartGateway('work')).toBe(false);
    expect([running(), await gateways.isGatewayStopped('work')]).toEqual([[], true]);
    gateways.wantGateway('work');
    await isUp();

    // The run was killed before it had ended the gateway, which it had started itself.
    change(OWNER, { settings: { keys: 'k', messengers: 'm', proxy: 'p', secrets: {} } });
    noteWish('work', 'stopped');
    nextRun();
    await expect.poll(running).toEqual([]);
    expect(gatewayWish('work')).toBe('stopped');
  });

  test('one that was started from a terminal, after its stop here, is stopped no more', async () => {
    await start();
    // Without `settings` the gateway passes for one started by hand. That is a newer decision than
    // the noted stop, so the wish is dropped and the process stays.
    change(OWNER, { settings: undefined });
    noteWish('work', 'stopped');
    nextRun();
    await expect.poll(() => gatewayWish('work')).toBeUndefined();
    expect(running()).toHaveLength(1);
  });

  test('one that somebody runs from a terminal stays theirs, until the application ends it for a reason of its own', async () => {
    await start();
    rmSync(file(OWNER));
    nextRun();
    // That nothing happens can't be polled for, so the keeper gets half a second in which it could
    // wrongly take the gateway over.
    await wait(500);
    expect([gatewayWish('work'), existsSync(file(OWNER))]).toEqual([undefined, false]);
    expect(await gateways.restartGateway('work')).toBe(true);
    // The restart replaced the process with one of the application's own, which from now on is
    // kept like any other.
    expect(gatewayWish('work')).toBe('wanted');
  });

  test('a stop that waits for its turn while the keeper looks holds, also for one from a terminal', async () => {
    await start();
    change(OWNER, { settings: undefined });
    nextRun();
    // Follows `nextRun` directly, while the keeper is still at its first look. What that look
    // finds must not overrule the stop.
    expect(await gateways.stopGatewayForGood('work')).toBe(true);
    await wait(500);
    expect([running(), gatewayWish('work')]).toEqual([[], 'stopped']);
  });

  test('where a full disk takes no note, a gateway isn’t ended for a restart, and a stop holds all the same', async () => {
    await start();
    const note = join(enginePaths.OSTREL_HOME, 'desktop-gateways.json');
    rmSync(note);
    // A folder with something in it now stands where the note belongs, so the file can be neither
    // written nor put in its place.
    mkdirSync(join(note, 'in-the-way'), { recursive: true });
    nextRun();
    // Without a note a later run wouldn't know to bring the gateway back, so the restart is
    // refused while the old process still runs.
    expect([await gateways.restartGateway('work'), running().length]).toEqual([false, 1]);
    expect(await gateways.stopGatewayForGood('work')).toBe(true);
    expect([await start(), running()]).toMatchObject([{ error: 'gateway-stopped' }, []]);
    // This profile was never stopped, so it is refused for the missing note itself and not for a
    // wish.
    expect(await gateways.startGatewayDetailed('default')).toMatchObject({ error: 'data-folder-unwritable' });
    rmSync(note, { recursive: true });
    writeFileSync(note, '{}', { mode: 0o400 });
    nextRun();
    // Read with no wait in between: the stop, so far held in memory, has to be on disk by the time
    // `nextRun` returns, although the file itself is read-only.
    expect(readFileSync(note, 'utf8')).toContain('stopped');
    gateways.wantGateway('work');
    expect(await gateways.restartGateway('work')).toBe(true);
  });

  test('the end of the application starts what was coming back, without waiting for its answer, and the next run knows it', async () => {
    await start();
    vi.stubEnv('OSTREL_STANDIN', 'delay=2');
    nextRun();
    // The lease holds back the return of the gateway after its stop. So the return is still owed
    // when `leaveGateways` is called, and can happen only after the release.
    const lease = beginProfileRuntimeTransition('work');
    expect(await gateways.queueGatewayStop('work')).toBe(true);
    const left = gateways.leaveGateways();
    lease?.release();
    await left;
    // One process but no pid record: `leaveGateways` has started the gateway and gone without
    // waiting for it to come up.
    expect([running().length, existsSync(file(PID))]).toEqual([1, false]);
    const [pid] = running();
    const settings = { keys: 'k', messengers: 'm', proxy: 'p', secrets: {} };
    change(OWNER, { settings });
    nextRun();
    await expect.poll(() => gateways.isGatewayRunning('work')).toBe(true);
    expect(await gateways.isGatewayAtWork('work')).toBe(false);
    // The same pid shows that the next run adopted the process, and the unchanged `settings` that
    // it still knows what the process was started with.
    expect([running(), gatewaySettings('work')]).toEqual([[pid], settings]);
  });

  test('once the system ends everything, nothing is started, and a start under way leaves nothing behind', async () => {
    await start();
    keep();
    vi.stubEnv('OSTREL_STANDIN', 'hang');
    void gateways.restartGateway('work');
    // Taken before anything is awaited, when the restart can't have replaced the process yet; this
    // is the old pid, against which the new one is recognised.
    const [pid] = running();
    await expect.poll(() => running().some((other) => other !== pid)).toBe(true);
    // Here `isOver` is true before the leave, unlike in the test above, where a gateway still owed
    // was started. Now even the one under way is ended, and the wish stays `wanted` for the next
    // run.
    standing.isOver = true;
    await gateways.leaveGateways();
    expect([running(), gatewayWish('work')]).toEqual([[], 'wanted']);
  });

  test('what hangs at its start gives way to whoever wants all gateways at rest, unless somebody has asked for it', async () => {
    vi.stubEnv('OSTREL_STANDIN', 'hang');
    nextRun();
    // The wish is carried out by the keeper and nobody waits for its answer, so this start may be
    // broken off.
    gateways.wantGateway('work');
    await expect.poll(running).toHaveLength(1);
    const began = performance.now();
    await gateways.whenGatewaysGiveWay();
    expect(performance.now() - began).toBeLessThan(10_000);
    const lease = beginProfileRuntimeTransition('work');
    await expect.poll(running).toEqual([]);
    expect(gateways.gatewayRootRetirementState('work')).not.toBe('pending');
    lease?.release();
    // The wish is removed so that the next start comes from a direct call alone. Somebody awaits
    // that one, so it isn't broken off and stays `pending`.
    noteWish('work', undefined);
    void start();
    await gateways.whenGatewaysGiveWay();
    expect(gateways.gatewayRootRetirementState('work')).toBe('pending');
  });

  test.each([0, 31_000])(
    'one that hangs on its settings starts anew once they are mended, after %i ms',
    async (time) => {
      vi.stubEnv('OSTREL_STANDIN', 'hang');
      nextRun();
      gateways.wantGateway('work');
      await expect.poll(running).toHaveLength(1);
      const [hung] = running();
      vi.stubEnv('OSTREL_STANDIN', '');
      // Bound before the spy is set: the mock would otherwise call itself, and the method needs
      // its own object as `this`.
      const now = performance.now.bind(performance);
      // The mock reads this at each call, so the clock can jump later on. With 0 the 31 seconds
      // pass after the retry, with 31,000 they have passed before it.
      let passed = time;
      vi.spyOn(performance, 'now').mockImplementation(() => now() + passed);
      gateways.retryGateway('work');
      passed = 31_000;
      await expect.poll(() => gateways.chatApiReadyProbe('work')).toBe(true);
      expect(running()).not.toContain(hung);
    },
  );

  test.each([
    ['start', 'moved'],
    ['restart', 'moved'],
    ['stop', 'moved'],
    ['start', 'deleted and made anew'],
    ['stop', 'deleted and made anew'],
  ] as const)('its user’s %s ends also one whose folder was %s meanwhile', async (wish, change) => {
    await start();
    // Noted while the old path is still valid; afterwards only these pids lead to the process that
    // must go.
    const [before, root] = [running(), enginePaths.OSTREL_HOME];
    if (change === 'moved') {
      // Renaming doesn't touch the running process. The records move along but still name the old
      // home, whereas in the other case they are gone altogether.
      renameSync(root, `${root}-moved`);
      vi.stubEnv('OSTREL_HOME', `${root}-moved`);
    } else {
      rmSync(root, { recursive: true });
      mkdirSync(profileHome('work'), { recursive: true });
    }
    nextRun();
    const { local } = createHandlers(gateways, {
      dashboardRuntimeIdentity: () => undefined,
      endRuns: async () => true,
    });
    const answer = await local[`${wish}-gateway`]('work');
    // The handler of a start answers with an object and the others with a boolean, so both forms
    // are brought to one.
    expect(typeof answer === 'object' ? answer.success : answer).toBe(true);
    expect(running().filter((pid) => before.includes(pid))).toEqual([]);
    expect(running().length > 0).toBe(wish !== 'stop');
  });

  test('a stop doesn’t wait for a vault that asks its user', async () => {
    const command = [process.execPath, '-e', 'setTimeout(() => {}, 20_000)'];
    // JSON is valid YAML, so the command can be written without any quoting of its own. It runs
    // for 20 seconds, and a stop that waited for it would miss the limit of 5.
    writeFileSync(file('config.yaml'), JSON.stringify({ secrets: { command } }));
    const starting = start();
    await expect.poll(() => existsSync(file(OWNER))).toBe(true);
    const began = performance.now();
    expect(await gateways.stopGatewayForGood('work')).toBe(true);
    // The elapsed time is worked out before `starting` is awaited, so it measures the stop alone.
    expect([performance.now() - began < 5000, (await starting).error]).toEqual([true, 'gateway-stopped']);
  });

  test('a stop ends a gateway that has not recorded itself yet', async () => {
    vi.stubEnv('OSTREL_STANDIN', 'hang');
    const starting = start();
    // Called right after the start, with no wait for a process or a record.
    expect(await gateways.stopGatewayAndWait('work')).toBe(true);
    expect(running()).toEqual([]);
    expect(await starting).toMatchObject({ success: false });
  });

  test('to the user it is stopped only while nobody brings it back, and the page says why', async () => {
    // Asks every 10 ms until the work has ended and collects the different answers. `[false]`
    // therefore means that the gateway was at no look called stopped, not even between two
    // processes of a restart.
    async function saidDuring(work: Promise<unknown>): Promise<boolean[]> {
      const said = new Set<boolean>();
      let ended = false;
      const end = work.finally(() => {
        ended = true;
      });
      while (!ended) {
        said.add(await gateways.isGatewayStopped('work'));
        await wait(10);
      }
      // Passes on a failure of the work, which the loop alone would hide.
      await end;
      return [...said];
    }
    nextRun();
    expect(await gateways.isGatewayStopped('work')).toBe(true);
    gateways.wantGateway('work');
    expect(await saidDuring(expect.poll(() => gateways.chatApiReadyProbe('work')).toBe(true))).toEqual([false]);
    expect(await saidDuring(gateways.restartGateway('work'))).toEqual([false]);
    vi.stubEnv('OSTREL_STANDIN', 'exit=3');
    expect(await gateways.restartGateway('work')).toBe(false);
    // The restart has failed and nobody is trying any more, so now it is called stopped, and the
    // reason is available.
    expect(await gateways.isGatewayStopped('work')).toBe(true);
    expect(gateways.whyGatewayIsDown('work')).toMatchObject({ code: 'owner-unknown', logPath: expect.any(String) });
    vi.stubEnv('OSTREL_STANDIN', '');
    gateways.retryGateway('work');
    await expect.poll(running).toHaveLength(1);
    expect(await gateways.isGatewayStopped('work')).toBe(false);
  });

  test.each([
    ['SIGTERM', true, 'gateway-stopped-elsewhere'],
    ['SIGKILL', false, undefined],
  ] as const)('one that was ended elsewhere by %s stays down: %s', async (signal, isStopped, why) => {
    await start();
    // The signal must meet a gateway that is fully up, or its end would be that of a failed start.
    await expect.poll(() => existsSync(file('gateway_state.json'))).toBe(true);
    keep();
    // The keeper has to have taken the gateway on before the signal; only then is its end one that
    // the keeper must judge.
    await expect.poll(() => gatewayWish('work')).toBe('wanted');
    process.kill(read(PID).pid, signal);
    await expect.poll(running).toEqual([]);
    await expect.poll(() => gateways.isGatewayRunning('work')).toBe(false);
    // After SIGTERM the gateway counts as stopped, with a reason for the page. After SIGKILL it
    // doesn't, and no reason is given.
    expect([await gateways.isGatewayStopped('work'), gateways.whyGatewayIsDown('work')?.error]).toEqual([
      isStopped,
      why,
    ]);
    // Neither end is lasting: the wish is still there, so a new run starts the gateway in both
    // cases.
    nextRun();
    await expect.poll(running).toHaveLength(1);
  });

  test('requests share a restart until its process is started; a later change gets one more', async () => {
    await start();
    keep();
    const { pid } = read(PID);
    const restart = gateways.restartGateway('work');
    // The same promise and not merely the same outcome: the second request joins a restart that
    // has started no process yet.
    expect(gateways.restartGateway('work')).toBe(restart);
    expect(gateways.gatewayRootRetirementState('work')).toBe('pending');
    // Catches the moment when the new process exists but the restart hasn't finished. A setting
    // written from here on comes too late for that process.
    await vi.waitUntil(() => running().some((other) => other !== pid), { interval: 10 });
    setEnvValue('LATE_SETTING', 'read', 'work');
    expect(await Promise.all([restart, gateways.restartGateway('work')])).toEqual([true, true]);
    expect(running()).toEqual([read(PID).pid]);
    // On Linux this file shows the environment a process was started with, so it proves that the
    // last process was started after the change.
    expect(readFileSync(`/proc/${read(PID).pid}/environ`, 'utf8')).toContain('LATE_SETTING=read');
  });

  test('a gateway keeps its port when a copy of its profile claims it, and moves at a restart when told to', async () => {
    writeFileSync(file('config.yaml'), 'agent: {}\n');
    await start();
    const port = getProfilePort('work');
    // The copy includes whatever the records say of the port. The original keeps `port` and the
    // copy has to move on to `port + 1`.
    cpSync(profileHome('work'), profileHome('copy'), { recursive: true });
    expect([getProfilePort('work'), getProfilePort('copy')]).toEqual([port, port + 1]);
    rmSync(profileHome('copy'), { recursive: true });
    keep();
    // The new port takes effect with the restart: the owner record then shows `port + 7`.
    writeFileSync(file('config.yaml'), `platforms: {api_server: {extra: {port: ${port + 7}}}}\n`);
    expect(await gateways.restartGateway('work')).toBe(true);
    expect(read(OWNER).port).toBe(port + 7);
  });

  test('a sign-out while an engine elsewhere is connected ends this computer’s gateways all the same', async () => {
    await start();
    writeFileSync(join(enginePaths.OSTREL_HOME, 'desktop.json'), '{"connectionMode": "remote"}');
    // In remote mode the plain stop reports success and leaves the local process running, hence
    // true beside 1. `inAnyMode` reaches it all the same.
    expect([await gateways.queueGatewayStop('work'), running().length]).toEqual([true, 1]);
    expect(await gateways.queueGatewayStop('work', { inAnyMode: true })).toBe(true);
    expect([running(), gatewayWish('work')]).toEqual([[], 'wanted']);
  });

  test('before an installation, a profile without a trace is done, and one with a damaged record is not', async () => {
    // The occupied port alone is no trace of a gateway, as nothing in the profile folder points to
    // one.
    await squatter();
    const stop = () => gateways.stopGatewayAndWaitResult('work', 500, 100, { forInstall: true });
    expect(await stop()).toEqual({ clean: true, cause: 'retired' });
    // Not JSON, so it can't be told whether a gateway stands behind it. An installation must not
    // take that for a clean state.
    writeFileSync(file(PID), 'damaged');
    expect(await stop()).toEqual({ clean: false, cause: 'ownership-drift' });
  });
});

// The process shows the path of `Python.app`, while the configured interpreter is
// `bin/python3.13`. They match because both lie in the same framework version; `/usr/bin/python3`
// doesn't.
test('a gateway on a Mac is known by the name under which a framework’s Python goes on', () => {
  const framework = '/Library/Frameworks/Python.framework/Versions/3.13';
  const line = [`${framework}/Resources/Python.app/Contents/MacOS/Python`, ...gatewayArguments('work')];
  expect(isGatewayCommandLine(line, 'work', `${framework}/bin/python3.13`)).toBe(true);
  expect(isGatewayCommandLine(line, 'work', '/usr/bin/python3')).toBe(false);
});

test('the gateways of another data root end, but not while their owner lives, and nobody else’s process does', async () => {
  vi.stubEnv('OSTREL_STANDIN', 'worker');
  await start();
  const [root, owner, other] = [enginePaths.OSTREL_HOME, await stranger(), await stranger()];
  change(OWNER, { desktopPid: owner.pid, desktopStartTime: owner.start });
  // The old root also gets a default record with a stranger's pid. The sweep reads it but must not
  // signal that process.
  writeFileSync(join(root, PID), JSON.stringify({ ...read(PID), pid: other.pid, ostrel_home: root }));
  enterNewRoot();
  // The list includes a root that doesn't exist, which must count neither as signalled nor as a
  // survivor.
  const sweep = () => createGateways().stopGatewaysOfOtherRoots([root, join(folder, 'nowhere')], 100);

  expect(await sweep()).toEqual({ signalled: 0, survivors: 0 });
  // Gateway and worker are both untouched, since the process recorded as their owner still lives.
  expect(running()).toHaveLength(2);
  owner.proc.kill();
  await once(owner.proc, 'exit');
  // Two processes end but 1 is counted: the worker goes with its gateway.
  expect(await sweep()).toEqual({ signalled: 1, survivors: 0 });
  expect(running()).toEqual([]);
  expect(pidIsAlive(other.pid)).toBe(true);

  // A folder where the pid record belongs can't be read. What can't be ruled out counts as a
  // survivor, although no process is running.
  mkdirSync(join(root, 'profiles/odd', PID), { recursive: true });
  expect(await sweep()).toEqual({ signalled: 0, survivors: 1 });
});
