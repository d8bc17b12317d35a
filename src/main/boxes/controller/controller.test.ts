/*
 * Drives the box controller through its channels, against a local box server and a make-believe
 * dashboard, and checks status, files and request counts. openController builds the controller
 * over a mutable `engine` object, which a test alters midway to play an answer, background work or
 * a slow start. The box is steered likewise through its record: its switches, services, models and
 * serial. Much of the controller's work happens later and by itself, so the tests poll for the
 * state they expect; fixed waits serve only to show that nothing more happens.
 */
import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { boxRecord, pythonService, sharedSkill } from '../../../../peers/box/record.ts';
import { startBox } from '../../../../peers/box/server.ts';
import type { AppWindow, Caller } from '../../../platform/types.ts';
import { managedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import { profileOwnership, recordOwnership } from '../../box-manifest/index.ts';
import type { Dashboards } from '../../dashboard/index.ts';
import { listRootRetirementGatewayProfiles, wantGateway } from '../../gateway/index.ts';
import { isFormerBoxRoute } from '../../model-library/index.ts';
import { validateChatReadiness } from '../../models/chat-readiness.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { createProfile } from '../../profiles/index.ts';
import { loopbackAddress, runningBox } from '../office.fixture.ts';
import { collectUsageProfiles } from '../usage/collect.ts';
import { typedBoxAddress } from './address.ts';
import { createBoxes } from './controller.ts';
import { createBoxesHandlers } from './handlers.ts';

/**
 * Vitest lifts vi.mock above the imports, so what its factory uses must be hoisted as well.
 * Raising the revision voids the leases handed out before: one captured at 0 answers false once
 * the revision is 1.
 */
const login = vi.hoisted(() => ({ revision: 0 }));
vi.mock(import('../../roots/index.ts'), async (real) => ({
  ...(await real()),
  captureRootLease(locked?: () => boolean) {
    const { revision } = login;
    return () => revision === login.revision && !locked?.();
  },
  getArtifactCapabilities: () => ({ distribution: 'offline' }) as never,
}));
// With `spy` the real functions still run, but a test can replace one for a single call.
vi.mock(import('../../gateway/index.ts'), { spy: true });

const home = useTestHome();
/**
 * Each call makes a new object, so two calls are two different pages. The test about who ended a
 * turn depends on that.
 */
const page = () => ({ window: { on() {} } as unknown as AppWindow }) as Caller;
const routeAt = (address: string) => ({
  provider: 'quorvel-box-chat',
  model: 'practice',
  baseUrl: `http://${address}:18500/v1`,
});

/** The controller and its channels, over a server that does what `engine` says. */
async function openController(config = '# Mine\n') {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  home.write('config.yaml', config);
  // The controller reads these fields at the moment it asks, so a test can change them between
  // steps. `answers` counts running chats, `isAtWork` makes both dashboard checks busy, and
  // `hasJob` only the one for adoption: with a job alone, the config can be written but the
  // restart has to wait.
  const engine = {
    answers: 0,
    isAtWork: false,
    hasJob: false,
    isInstalled: true,
    restarts: 0,
    whenAsked() {},
    whenStarted: async () => {},
    releaseJobs: vi.fn(async () => {}),
  };
  const isAtWork = async () => {
    // The hook comes before the value is read, so a test can change the engine, or learn that it
    // was asked, at this very moment.
    engine.whenAsked();
    return engine.isAtWork;
  };
  const stop = async () => ({ clean: true });
  const dashboards = {
    hasDashboardRuntimeForAdoption: () => true,
    hasActiveDashboardWork: isAtWork,
    hasActiveDashboardAdoptionWork: async () => (await isAtWork()) || engine.hasJob,
    stopDashboardAndKillWorkers: stop,
    stopPrivateServer: stop,
    async startDashboard() {
      // Counted before the wait, so that a test can see a restart has begun while it still holds
      // it back through whenStarted.
      engine.restarts += 1;
      await engine.whenStarted();
      return { running: true, connection: { number: engine.restarts } };
    },
    // The number of restarts doubles as the server's identity. After the first restart '1' names
    // the present server and '0' a former one.
    namesPresentDashboard: (_: string, identity: string) => identity === String(engine.restarts),
  } as unknown as Dashboards;
  const boxes = createBoxes({
    dashboards,
    rootUnavailable: () => false,
    retireRuntimes: async () => true,
    chatWork: () => engine.answers,
    checkEngine: () => engine.isInstalled,
    releaseJobs: engine.releaseJobs,
    modelsChanged() {},
  });
  // The controller keeps trying by itself, so without this it could go on working after its test
  // has ended.
  onTestFinished(boxes.stop);
  const afterSync = vi.fn(async () => {});
  const channels = createBoxesHandlers(boxes, { openExternalUrl() {}, afterSync });
  const ask = (channel: keyof typeof channels, ...values: unknown[]) =>
    // biome-ignore lint/suspicious/noExplicitAny: each channel has its own answer.
    (channels[channel] as (...values: unknown[]) => any)(...values);
  // These two channels need to know which page is calling, so they are reached through their
  // `fromPage` function rather than through `ask`.
  const from = (caller: Caller, end: 'begin' | 'end', ...values: unknown[]) =>
    Reflect.get(channels[`intranet-model-request-${end}`] ?? {}, 'fromPage')(caller, ...values);
  /** A chat with a model of the user's own tells which of the box's tools that server has reached. */
  function tellTools(states: Record<string, string>, server = engine.restarts) {
    const route = { provider: 'mine', model: 'm', baseUrl: 'http://127.0.0.1:1/v1' };
    const info = {
      provider: route.provider,
      mcp_servers: Object.entries(states).map(([name, status]) => ({
        name: `box-${name}`,
        connected: status === 'connected',
        disabled: false,
        status,
      })),
    };
    from(page(), 'begin', 'default', route, { connectionIdentity: String(server), info });
  }
  /** On a full machine the engines aren't proved to rest in time, and the controller tries again by itself. */
  async function connect(address: string, serial: string) {
    // The answer may still be 'deferred', which is why it isn't checked here and the phase is
    // polled instead.
    await ask('intranet-sync', address, serial);
    await expect.poll(() => boxes.status().phase).toBe('ready');
  }
  // Tests start with an active agent, and so with a context. `context` is a function because the
  // id can change: one read before a connection is refused after it.
  await boxes.activate('default');
  return { boxes, engine, afterSync, ask, connect, from, tellTools, context: () => boxes.status().contextId ?? '' };
}

describe('a box that is connected', () => {
  test('during an answer is written after it, and in effect with the restart; a tool, once a chat has reached it', async () => {
    const services = ['kb', 'down'].map((name) => ({ name, url: `http://127.0.0.1:1/${name}` }));
    const box = await runningBox('B1', { skills: [sharedSkill('minutes')], services });
    const { boxes, engine, afterSync, ask, tellTools } = await openController();
    // A code, where there is one, says more than the state, so it's shown in its place.
    const tools = () => boxes.status().snapshot?.mcpServers?.map(({ state, code }) => code ?? state);
    engine.answers = 1;
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({ phase: 'deferred', code: 'runtime-busy' });
    expect([home.read('config.yaml'), engine.restarts]).toEqual(['# Mine\n', 0]);

    // The end of the answer is what sets off the write that was put off. One afterSync and one
    // restart show that it was done in a single go.
    engine.answers = 0;
    boxes.notifyReplyEnded();
    await expect.poll(() => afterSync.mock.calls).toHaveLength(1);
    expect(engine.restarts).toBe(1);
    expect(boxes.status()).toMatchObject({
      phase: 'ready',
      snapshot: { models: [{ configured: true }], features: { skills: { state: 'configured' } } },
    });
    // Neither of these two may count: the first comes from server 0, which the restart has
    // replaced by 1, and the second has no result yet. Both tools therefore stay pending.
    tellTools({ kb: 'connected', down: 'failed' }, 0);
    tellTools({ kb: 'connecting', down: 'connecting' });
    expect(tools()).toEqual(['pending', 'pending']);
    // Now the present server gives a result for each tool. The sync that follows takes it into the
    // snapshot, and a tool that isn't reached doesn't spoil the phase.
    tellTools({ kb: 'connected', down: 'failed' });
    await ask('intranet-sync');
    expect([boxes.status().phase, tools()]).toEqual(['ready', ['configured', 'mcp-not-connected']]);
  });

  test('is in use while a skill trickles, and can be disconnected', async () => {
    const box = await runningBox('B1', { skills: [sharedSkill('slow')] });
    // The skill comes in so slowly that it's still on its way when the sync answers. The models
    // must not wait for it.
    box.switches = { on: '/api/v1/skills/slow', trickle: true };
    const { engine, afterSync, ask, context } = await openController();
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({
      phase: 'ready',
      snapshot: { models: [{ configured: true }], features: { skills: { state: 'preparing' } } },
    });
    // One of each: the skill still to come has neither held back the restart nor caused another.
    expect([engine.restarts, afterSync.mock.calls.length]).toEqual([1, 1]);
    expect(await ask('intranet-disconnect', context(), 'B1')).toMatchObject({ ok: true });
  });

  test('is left alone after a cancel, also by what an earlier run had put off', async () => {
    const box = await runningBox('B1', { skills: [sharedSkill('slow')] });
    box.switches = { on: '/api/v1/skills/slow', trickle: true };
    const { ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    box.skills.push(sharedSkill('slower'));
    const waiting = ask('intranet-sync');
    // The cancel has to fall into the download of the second skill, so wait until the box has been
    // asked for it.
    await expect.poll(() => box.requests.at(-1)?.path).toMatch(/slower/);
    ask('intranet-cancel', context());
    expect(await waiting).toMatchObject({ code: 'background-cancelled' });
    // Counted only after the cancelled run has answered, so that its own last request isn't taken
    // for a new one.
    const asked = box.requests.length;
    await wait(2500); // a wish is taken up after two seconds
    expect(box.requests).toHaveLength(asked);
  });

  test('keeps its shared skills in view, and to copy, whatever becomes of a later run', async () => {
    const box = await runningBox('B1', { skills: [sharedSkill('minutes')] });
    const { boxes, ask, connect, context } = await openController();
    const shown = () => managedSkillView(boxes.status(), 'default').rows.map(({ name }) => name);
    await connect(box.address, 'B1');
    // From here on every run fails. The first failure leaves the rows as they were; activating
    // anew even loses the snapshot, and the rows are still there.
    box.switches = { status: 500 };
    expect([(await ask('intranet-sync')).phase, shown()]).toEqual(['failed', ['minutes']]);
    await boxes.activate('default');
    await expect.poll(() => boxes.status().phase).toBe('failed');
    expect([boxes.status().snapshot, shown()]).toEqual([undefined, ['minutes']]);
    expect(await ask('intranet-skill-copy', 'minutes', 'mine', context())).toEqual({ ok: true });
    // The rows follow what is on disk: once the folder is gone the skill is no longer shown,
    // though the status hasn't been refreshed.
    rmSync(home.path('managed-skills/minutes'), { recursive: true });
    expect(shown()).toEqual([]);
  });

  test('shows the shared skills of an agent that isn’t the active one, too', async () => {
    const box = await runningBox('B1', { skills: [sharedSkill('minutes')] });
    await createProfile('work');
    const { boxes, ask, connect } = await openController();
    const view = async () => managedSkillView(await ask('intranet-status', undefined, 'work'), 'work');
    await connect(box.address, 'B1');
    // The box is connected, but 'work' hasn't been active since, so it has no skills yet. They
    // come with its activation, and are still shown after the change back to 'default'.
    expect(await view()).toEqual({ state: 'ready', rows: [] });
    await boxes.activate('work');
    await expect.poll(() => boxes.status().phase).toBe('ready');
    await boxes.activate('default');
    expect(await view()).toEqual({ state: 'ready', rows: [{ id: 'minutes', name: 'minutes', version: '1.0.0' }] });
  });

  test('is not touched by a search, but found again by one', async () => {
    const box = await runningBox();
    const { boxes, ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    // The list of found boxes is left out because a search may change it; all the rest has to be
    // the same afterwards.
    const { discoveredBoxes: _, ...before } = boxes.status();
    // A minute's delay keeps the search running until it's cancelled. Meanwhile the phase stays
    // 'ready', and only `progress` tells of the search.
    box.switches = { delayMs: 60_000 };
    const searching = ask('intranet-discover', box.address);
    expect(boxes.status()).toMatchObject({ phase: 'ready', progress: 'discovering', canCancel: true });
    ask('intranet-cancel', context());
    await searching;
    expect(boxes.status()).toMatchObject(before);
    // Nothing listens at this other address. The failure goes into `searchCode`, apart from
    // `code`, so the connected box still counts as ready.
    expect(await ask('intranet-discover', loopbackAddress())).toMatchObject({
      ...before,
      searchCode: 'box-unreachable',
    });

    // The other way round: here the connection itself has failed, and finding the box again is
    // enough to restore it without a new sync by the user.
    box.switches = { status: 500 };
    await ask('intranet-sync');
    expect(boxes.status()).toMatchObject({ phase: 'failed', code: 'box-unreachable' });
    box.switches = {};
    await ask('intranet-discover', box.address);
    await expect.poll(() => boxes.status().phase).toBe('ready');
  });

  test('while the server starts is written without any answer, and is left in peace until then', async () => {
    const box = await runningBox();
    const { engine, ask } = await openController();
    // Busy without a chat answer, so no notifyReplyEnded will ever come. The controller has to
    // find out by itself when the engine is free.
    engine.isAtWork = true;
    await ask('intranet-sync', box.address, 'B1');
    const requests = box.requests.length;
    // Resolves at the controller's next question to the engine. The request count is still the
    // same then, because the engine is asked before the box is troubled again.
    await new Promise<void>((asked) => Object.assign(engine, { whenAsked: asked }));
    expect(box.requests).toHaveLength(requests);
    engine.isAtWork = false;
    await expect.poll(() => home.read('config.yaml')).toContain('quorvel-box-chat');
  });

  test('is written though the profiles could not be read for a moment', async () => {
    const box = await runningBox();
    const { engine, ask } = await openController();
    engine.isAtWork = true;
    await ask('intranet-sync', box.address, 'B1');
    engine.isAtWork = false;
    // Throws once and then works as before, so the run that meets the error must not be the last
    // one.
    vi.mocked(listRootRetirementGatewayProfiles).mockImplementationOnce(() => {
      throw new Error('EIO');
    });
    await expect.poll(() => home.read('config.yaml')).toContain('quorvel-box-chat');
  });

  test('while the engines restart for another one is connected once they have', async () => {
    const [box, other] = [await runningBox('B1'), await runningBox('B2')];
    const { boxes, engine, ask } = await openController();
    // Holds the first restart open until the test resolves it. The sync for B1 isn't awaited,
    // since it would wait for the same promise.
    const started = Promise.withResolvers<void>();
    engine.whenStarted = () => started.promise;
    void ask('intranet-sync', box.address, 'B1');
    await expect.poll(() => engine.restarts).toBe(1);
    const before = boxes.status();
    // The second wish changes nothing that can be seen: it answers at once with the status as it
    // was. It's remembered all the same, and B2 is connected after the restart.
    expect(await ask('intranet-sync', other.address, 'B2')).toEqual(before);
    started.resolve();
    await expect
      .poll(() => boxes.status(), { timeout: 10_000 })
      .toMatchObject({
        phase: 'ready',
        snapshot: { box: { serialNumber: 'B2' } },
      });
  });

  test('writes nothing under an answer that began while the server was asked, nor after a cancel', async () => {
    const box = await runningBox();
    const { boxes, engine, ask, context } = await openController();
    // The engine is free when the sync begins, and an answer starts just as it's asked. A check
    // made only at the beginning would miss it and write under the answer.
    engine.whenAsked = () => Object.assign(engine, { answers: 1 });
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({ code: 'runtime-busy' });
    // The entries are evaluated in order. A cancel with an unknown context is refused and leaves
    // the wish in place, so the one after it still has something to cancel.
    expect([boxes.isAdopting(), ask('intranet-cancel', 'earlier'), ask('intranet-cancel', context())]).toEqual([
      false,
      false,
      true,
    ]);
    // Without the cancel, this would set off the write that was put off.
    engine.answers = 0;
    boxes.notifyReplyEnded();
    expect(boxes.status()).toMatchObject({ phase: 'deferred', code: 'cancelled' });
    expect(home.read('config.yaml')).toBe('# Mine\n');
  });

  test('while it waits for the engines, or is being read, is connected with the agent chosen meanwhile', async () => {
    const box = await runningBox();
    await createProfile('work');
    const { boxes, engine, afterSync, ask } = await openController();
    engine.answers = 1;
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({ code: 'runtime-busy' });
    // The wish isn't tied to the agent it was made with: after the change, 'work' waits for the
    // same answer to end.
    await boxes.activate('work');
    await expect.poll(boxes.status).toMatchObject({ profile: 'work', code: 'runtime-busy' });
    engine.answers = 0;
    // Not awaited, so that the change of agent falls into the reading of the box. The address has
    // to end up in the config of 'default', not get lost with the run for 'work'.
    const reading = ask('intranet-sync', box.address, 'B1');
    await boxes.activate('default');
    await reading;
    await expect.poll(() => afterSync.mock.calls).toHaveLength(1);
    await expect.poll(boxes.status).toMatchObject({ profile: 'default', phase: 'ready', connectedSerial: undefined });
    expect(home.read('config.yaml')).toContain(box.address);
  });

  test('is in use although a gateway that its user has started never comes up', async () => {
    const box = await runningBox();
    wantGateway('default');
    const { ask } = await openController();
    // The gateway is wanted but isn't running, and the sync must not make its own result depend on
    // it.
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({ phase: 'ready' });
  });

  test('is shown with the agent that is chosen while another one’s engine restarts', async () => {
    const box = await runningBox();
    await createProfile('work');
    const { boxes, engine, connect } = await openController();
    await connect(box.address, 'B1');
    const before = engine.restarts;
    const started = Promise.withResolvers<void>();
    // Set only after the first connection, so that just the restart for 'work' is held. The change
    // back to 'default' happens during it, and its late end must not overwrite what is shown for
    // 'default'.
    engine.whenStarted = () => started.promise;
    await boxes.activate('work');
    await expect.poll(() => engine.restarts).toBe(before + 1);
    await boxes.activate('default');
    started.resolve();
    await expect
      .poll(() => boxes.status())
      .toMatchObject({ phase: 'ready', profile: 'default', snapshot: { box: {} } });
  });

  test('is still owed its restart in the next run, and only until it has had it', async () => {
    const box = await runningBox();
    const { boxes, engine, ask } = await openController();
    // A job blocks only the restart. The config is written, and the restart stays owed, which is
    // marked in the profile's directory and so survives the stop.
    engine.hasJob = true;
    expect(await ask('intranet-sync', box.address, 'B1')).toMatchObject({ code: 'runtime-background-busy' });
    boxes.stop();
    engine.hasJob = false;
    await boxes.activate('default');
    await expect.poll(() => [engine.restarts, boxes.status().phase]).toEqual([1, 'ready']);
    // The restart cleared the mark, so a further activation finds nothing owed and the count stays
    // at 1.
    await boxes.activate('default');
    await expect.poll(() => boxes.status().phase).toBe('ready');
    expect(engine.restarts).toBe(1);
  });

  test('at its new address is used at once, and the route to the old one is spent', async () => {
    // Started by hand, unlike the second box, because the test has to close it before the device
    // turns up elsewhere.
    const old = boxRecord(loopbackAddress(), 'B1');
    const running = await startBox(old);
    const { boxes, connect } = await openController();
    await connect(old.address, 'B1');
    await running.close();
    const moved = await runningBox('B1');
    await connect(moved.address, 'B1');
    expect(boxes.status().snapshot?.box.address).toBe(moved.address);
    expect([old, moved].map(({ address }) => isFormerBoxRoute(routeAt(address)))).toEqual([true, false]);
  });

  test('gets no prompt while another box answers at its address', async () => {
    const box = await runningBox();
    const { boxes, ask, connect } = await openController();
    // A function, because `strangerAt` has to be read anew for each check.
    const readiness = () => validateChatReadiness('default', routeAt(box.address), boxes.status().strangerAt);
    await connect(box.address, 'B1');
    box.serial = 'B2';
    await ask('intranet-sync');
    // The stranger was seen in the sync before. A box that now gives errors doesn't prove that the
    // right one is back, so prompts stay blocked.
    box.switches = { status: 500 };
    await ask('intranet-sync');
    expect(readiness()).toMatchObject({ code: 'BOX_REPLACED' });
    Object.assign(box, { serial: 'B1', switches: {} });
    await ask('intranet-discover', box.address);
    expect(readiness()).toEqual({ ok: true });
  });

  test('in place of another hears from the device at once, and its models count though a service fails', async () => {
    const first = await runningBox();
    const second = await runningBox('B2', { services: [pythonService('kb', { command: 'sh', secretEnv: [] })] });
    const { boxes, ask, connect, afterSync } = await openController();
    await connect(first.address, 'B1');
    // The report for the first box has to be through, so that the one the second box accepts is
    // clearly a new one.
    await expect.poll(() => boxes.status().reportStatus).toBe('sent');
    expect(await ask('intranet-sync', second.address, 'B2')).toMatchObject({
      phase: 'ready',
      snapshot: { mcpServers: [{ code: 'mcp-config-failed' }] },
    });
    expect(afterSync).toHaveBeenCalledTimes(2);
    await expect.poll(() => second.accepted).toHaveLength(1);
  });

  test('in place of another rids all profiles of that one, also at the next start and out of reach', async () => {
    const first = await runningBox();
    const second = boxRecord(loopbackAddress(), 'B2');
    const running = await startBox(second);
    const { boxes, connect } = await openController();
    await connect(first.address, 'B1');
    // A clone made while B1 is connected carries its entries too. Its config and its binding are
    // saved here, to be put back further down.
    await createProfile('twin', 'default');
    const twin = () => home.read('profiles/twin/config.yaml');
    const [before, { profileBindings }] = [twin(), JSON.parse(home.read('intranet-managed.json'))];
    expect(before).toContain(first.address);
    await connect(second.address, 'B2');
    expect(twin()).not.toContain('quorvel-box');

    // Brings back the state in which the clone was never cleaned, and with B2 switched off. The
    // next activation has to remove the entries of B1 without help from any box.
    await running.close();
    const manifest = JSON.parse(home.read('intranet-managed.json'));
    Object.assign(manifest.profileBindings, { twin: profileBindings.twin });
    home.write('intranet-managed.json', JSON.stringify(manifest));
    home.write('profiles/twin/config.yaml', before);
    await boxes.activate('default');
    await expect.poll(twin).not.toContain('quorvel-box');
  });

  test('whose entries a backup has brought to another computer isn’t called there, and can be disconnected', async () => {
    const box = await runningBox('B1', { services: [{ name: 'kb', url: 'http://127.0.0.1:1/kb' }] });
    await createProfile('work');
    const { boxes, ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    const binding = profileOwnership(home.path(), home.path());
    boxes.stop();
    const files = ['config.yaml', 'profiles/work/config.yaml'];
    home.write('profiles/work/config.yaml', home.read('config.yaml'));
    const brought = files.map(home.read);
    // The manifest goes, and only the ownership of the entries is recorded again. They're known to
    // come from a box, but that isn't enough to call it, so the address has to be given anew.
    rmSync(home.path('intranet-managed.json'));
    for (const profile of ['default', 'work']) recordOwnership(profile, binding);
    const calls = box.requests.length;
    await boxes.activate('default');
    await expect.poll(boxes.status).toMatchObject({ phase: 'failed', code: 'box-unreachable', needsAddress: true });
    await wait(2500); // The other profiles follow after two seconds.
    // No request was sent and neither file was touched, although both contain a box's entries.
    expect([box.requests.length, files.map(home.read)]).toEqual([calls, brought]);
    expect(await ask('intranet-disconnect', context(), boxes.status().connectedSerial)).toMatchObject({ ok: true });
    // Both profiles had the same text, so the disconnect has to leave the user's own line in each,
    // not just in the active one.
    expect(files.map(home.read)).toEqual(['# Mine\n', '# Mine\n']);
  });

  test('still owns its entries in a cloned profile, and none in a new namesake of one', async () => {
    const services = [{ name: 'kb', url: 'http://127.0.0.1:1/mcp', secretEnv: ['BOX_KB_TOKEN'] }];
    const box = await runningBox('B1', { services, secrets: { revision: 'r1', values: { BOX_KB_TOKEN: 'secret' } } });
    const { boxes, ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    for (const name of ['twin', 'again']) await createProfile(name, 'default');
    // Removed on disk, behind the back of the profiles module. The new 'again' has the name of a
    // clone that had the box's entries, but no entries from the box itself.
    rmSync(home.path('profiles/again'), { recursive: true });
    await createProfile('again');
    // The same key as the box's service has, but the user's own command. Going by the key alone, a
    // disconnect would delete it.
    const own = 'mcp_servers: {box-kb: {command: mine}}\n';
    home.write('profiles/again/config.yaml', own);
    expect(collectUsageProfiles(home.path('')).flatMap((sample) => sample.excludedAddresses)).toEqual([]);

    await boxes.activate('twin');
    await expect.poll(boxes.status).toMatchObject({ phase: 'ready' });
    // What comes behind the models may still be on its way.
    await expect.poll(() => ask('intranet-disconnect', context(), 'B1')).toMatchObject({ ok: true });
    expect(['twin', 'again'].map((name) => home.read(`profiles/${name}/config.yaml`))).toEqual(['# Mine\n', own]);
    expect(home.read('profiles/twin/.env')).not.toContain('secret');
  });

  test('asks before it runs anything new, and acts on no answer but to what was shown', async () => {
    const box = await runningBox();
    const { ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    box.services = [{ name: 'new', url: 'http://127.0.0.1:1/mcp' }];
    const { snapshot } = await ask('intranet-sync');
    // The service changes after its question was shown. The id belongs to port 1, so allowing it
    // must not let port 2 in; the answer is a new question, and nothing is written.
    box.services = [{ name: 'new', url: 'http://127.0.0.1:2/mcp' }];
    const allow = (id: string) => ask('intranet-allow', context(), [id]);
    const changed = await allow(snapshot.mcpServers[0].question.id);
    expect(changed.snapshot.mcpServers).toMatchObject([{ question: { address: 'http://127.0.0.1:2/mcp' } }]);
    expect(home.read('config.yaml')).not.toContain('mcp_servers');
    await allow(changed.snapshot.mcpServers[0].question.id);
    expect(home.read('config.yaml')).toContain('http://127.0.0.1:2/mcp');
  });

  test('is disconnected only between answers, and only by a page that knows it', async () => {
    const box = await runningBox();
    const { engine, ask, connect, context } = await openController();
    // Read before the connection, so it stands for a page that doesn't know of the box yet.
    const earlier = context();
    await connect(box.address, 'B1');
    expect(await ask('intranet-disconnect', earlier, 'B1')).toMatchObject({ code: 'context-changed' });
    for (const work of [{ answers: 1 }, { answers: 0, isAtWork: true }]) {
      Object.assign(engine, work);
      expect(await ask('intranet-disconnect', context(), 'B1')).toMatchObject({ code: 'runtime-busy' });
    }
    engine.isAtWork = false;
    // Fails once. The config still has the address afterwards, so the jobs are released before the
    // entries go, and the second try can do the whole of it.
    engine.releaseJobs.mockRejectedValueOnce(new Error('jobs keep its address'));
    await expect(ask('intranet-disconnect', context(), 'B1')).rejects.toThrow('jobs keep');
    expect(home.read('config.yaml')).toContain(box.address);
    expect(await ask('intranet-disconnect', context(), 'B1')).toMatchObject({
      ok: true,
      status: { needsAddress: true },
    });
    expect([home.read('config.yaml'), isFormerBoxRoute(routeAt(box.address))]).toEqual(['# Mine\n', true]);
  });

  test('and disconnected while another agent is chosen brings no other box that waited', async () => {
    const [box, other] = [await runningBox(), await runningBox('B2')];
    await createProfile('work');
    const { boxes, engine, ask, connect, context } = await openController();
    await connect(box.address, 'B1');
    // Makes B2 wait behind a running answer. The disconnect of B1 has to drop that wish too, or it
    // would be fulfilled for the agent chosen next.
    engine.answers = 1;
    expect(await ask('intranet-sync', other.address, 'B2')).toMatchObject({ code: 'runtime-busy' });
    engine.answers = 0;
    const disconnecting = ask('intranet-disconnect', context(), 'B1');
    await boxes.activate('work');
    await disconnecting;
    await expect.poll(boxes.status).toMatchObject({ profile: 'work', phase: 'ready' });
    expect(home.read('profiles/work/config.yaml')).not.toContain(other.address);
  });
});

test('a switch waits two seconds for a slow box, whose late answer changes nothing', async () => {
  const box = await runningBox();
  const { boxes, connect } = await openController();
  await connect(box.address, 'B1');
  home.write('profiles/work/config.yaml', '# Work\n');
  // The delay is far longer than the switch may take, so activate returns while the box is still
  // being read, with the phase at 'syncing'.
  box.switches = { on: '/api/v1/skills', delayMs: 60_000 };
  await boxes.activate('work');
  expect(boxes.status()).toMatchObject({ profile: 'work', phase: 'syncing' });
  box.switches = {};
  await boxes.activate('default');
  await expect.poll(boxes.status).toMatchObject({ profile: 'default', phase: 'ready' });
  // Going back to 'default' has made the run for 'work' obsolete, so it may not write there.
  expect(home.read('profiles/work/config.yaml')).toBe('# Work\n');
});

test('an unreadable config.yaml switches the box off until the pane opens on a mended one', async () => {
  // An open bracket that is never closed can't be parsed as YAML.
  const { boxes, ask } = await openController('model: [');
  expect(boxes.status()).toEqual({ phase: 'disabled', profile: 'default', needsAddress: false });
  home.write('config.yaml', '');
  // Mending the file isn't noticed by itself. Only a question that names the active agent has it
  // read again, so 'other' still gets 'disabled'.
  expect(await ask('intranet-status', 'other')).toMatchObject({ phase: 'disabled' });
  expect(await ask('intranet-status', 'default')).toMatchObject({ phase: 'idle', needsAddress: true });
});

test('a box is in use again by itself after a change of the login, also while no engine is installed', async () => {
  const box = await runningBox('B1');
  const { boxes, engine, connect } = await openController();
  await connect(box.address, 'B1');
  engine.isInstalled = false;
  // Voids the lease the controller holds, and the status shows it at once. Nothing is called after
  // this, so the way back to 'ready' is the controller's own.
  login.revision += 1;
  expect(boxes.status().phase).toBe('disabled');
  await expect.poll(() => boxes.status().phase, { timeout: 9000 }).toBe('ready');
});

test('only a lost connection, told by the page that began the turn, has the box looked for', async () => {
  const box = await runningBox();
  const { boxes, connect, from } = await openController();
  await connect(box.address, 'B1');
  const own = page();
  const begin = (route = routeAt(box.address)) => from(own, 'begin', 'default', route);
  // No box of ours is at this address, so the turn gets no id and there is nothing to end later.
  expect(begin(routeAt('10.0.0.1'))).toBeNull();
  // An HTTP status means that something answered, so this end doesn't count as a lost connection.
  from(own, 'end', begin(), 'HTTP 402');
  const id = begin();
  // The right error from the wrong page. It neither starts a search nor uses up the id, since the
  // owner's message with the same id works afterwards.
  from(page(), 'end', id, 'ECONNREFUSED');
  expect(boxes.status().phase).toBe('ready');
  from(own, 'end', id, 'APIConnectionError: ECONNREFUSED');
  expect(boxes.status().phase).toBe('syncing');
});

test('a withdrawal is handed out once; a notice stays read in the next run, and a strange file is left alone', async () => {
  const notices = ['one', 'two'].map((id) => ({ id, title: id, body: id, publishedAt: 'soon' }));
  const box = await runningBox('B1', { notices });
  const { boxes, ask, connect, context } = await openController();
  const present = (action: string, id?: string) => ask('intranet-presentation', action, context(), id);
  await connect(box.address, 'B1');
  // The box no longer offers its model, and the sync reports that as a withdrawal. The first taker
  // gets it; the second, with the same id, is told no.
  box.models = [];
  const { withdrawal } = await ask('intranet-sync');
  expect([1, 2].map(() => present('take-withdrawal', withdrawal.id).ok)).toEqual([true, false]);

  present('mark-read', 'one');
  await boxes.activate('default');
  await expect.poll(() => present('unread').unreadNoticeIds).toEqual(['two']);
  // A file of another version may hold what this code can't read, so the mark is refused rather
  // than written over it.
  home.write('intranet-presentation.json', '{"version":2}');
  expect(present('mark-read', 'two')).toEqual({ ok: false, code: 'presentation-state-unavailable' });
  expect(home.read('intranet-presentation.json')).toBe('{"version":2}');
});

// A short form is completed as URLs do it: in '10.2' the last number fills the remaining three
// bytes, which gives 10.0.0.2. Blanks around the address and a path behind it are dropped, whereas
// https, another port, a host name, a user or a query make the whole input invalid.
test.each([
  [' 10.0.0.2 ', '10.0.0.2'],
  ['http://10.0.0.2:18500/downloads', '10.0.0.2'],
  ['10.2', '10.0.0.2'],
  ['https://10.0.0.2', undefined],
  ['10.0.0.2:80', undefined],
  ['box.example', undefined],
  ['http://me@10.0.0.2', undefined],
  ['10.0.0.2/?next=1', undefined],
])('the typed address "%s"', (typed, address) => {
  expect(typedBoxAddress(typed)).toBe(address);
});
