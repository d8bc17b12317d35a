/*
 * Runs whole messages through a chat page against a scripted engine and a stubbed main process, to
 * check that a prompt leaves only when the session's model route is settled. Each test scripts the
 * engine's answers, opens a page, sends, and then looks at the calls the engine got, the route
 * records that were stored and the text the chat shows. Both stubs are made anew before each test,
 * so call counts start at zero.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { DurableRoute } from '../../../../shared/dashboard/protocol.ts';
import { refuse, type ScriptedEngine, STORED_ID, scriptEngine, sessionInfo } from '../engine.fixture.ts';
import { openPage, stubMainProcess } from '../page.fixture.ts';

let engine: ScriptedEngine;
let main: ReturnType<typeof stubMainProcess>;

beforeEach(() => {
  engine = scriptEngine();
  main = stubMainProcess();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => vi.unstubAllGlobals());

/**
 * Session info as the fixture gives it, with only the named route fields replaced.
 */
const told = (route: DurableRoute) => sessionInfo({ route: { ...sessionInfo().route, ...route } });

/** An engine whose session runs on `route` until a switch is asked for; then on what the page has chosen. */
function runsOn(route: DurableRoute, after = told({})) {
  // The handlers share this variable: `config.set` changes it, and each later `session.route`
  // reports the new value. That is how a test sees a switch take effect or fail to.
  let live = told(route);
  engine.methods['session.route'] = () => live;
  engine.methods['config.set'] = () => {
    live = after;
    return {};
  };
}

const image = {
  id: 'i',
  kind: 'image',
  name: 'a.png',
  mime: 'image/png',
  size: 1,
  dataUrl: 'data:image/png;base64,AA',
};

test('a conversation opened again keeps its model, whatever the profile has by now', async () => {
  runsOn({ model: 'older', provenance: 'agent-durable' });
  const chat = openPage({ ostrelSessionId: STORED_ID });
  await chat.send('Go on');
  // The engine's model differs from the page's, yet no switch is asked for: the route found in the
  // session is stored and pinned instead.
  expect(engine.asked('config.set')).toEqual([]);
  expect(main.setSessionRouteRecord).toHaveBeenCalledWith(
    STORED_ID,
    expect.objectContaining({ model: 'older', provenance: 'agent-durable' }),
    undefined,
  );
  expect(chat.options()).toMatchObject({ sessionRoutePinned: true, model: 'older' });
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('a model chosen in the chat is switched to, and read back before the prompt leaves', async () => {
  const chat = openPage({ ostrelSessionId: STORED_ID, sessionRoutePinned: true, provider: 'openai' });
  runsOn({ provider: 'deepseek', model: 'older', base_url: '' }, told({ provider: 'openai' }));
  await chat.send('Go on');
  // The order is the point: the first `session.route` finds the other provider, `config.set`
  // switches, and the second `session.route` confirms it before `prompt.submit`.
  expect(engine.asked()).toEqual([
    'session.resume',
    'session.route',
    'config.set',
    'session.route',
    'session.vision',
    'runtime.capabilities',
    'prompt.submit',
  ]);
  expect(engine.sent('config.set')).toEqual([
    { session_id: 'a1b2c3d4', key: 'model', value: 'm1 --provider openai --session' },
  ]);
});

test('a switch that doesn’t take is tried once more in a fresh session, then told', async () => {
  // The route after the switch equals the one before it, so `config.set` succeeds but changes
  // nothing.
  runsOn({ provider: 'deepseek', model: 'older' }, told({ provider: 'deepseek', model: 'older' }));
  const chat = openPage({ sessionRoutePinned: true, provider: 'openai', onRouteMismatch: vi.fn() });
  await chat.send('Hi');
  // One session is closed between the two attempts. After the second failure the prompt stays
  // unsent, and the callback gets the route that is really live.
  expect(engine.asked('session.close')).toHaveLength(1);
  expect(engine.asked('config.set')).toHaveLength(2);
  expect(engine.asked('prompt.submit')).toEqual([]);
  expect(chat.options().onRouteMismatch).toHaveBeenCalledWith({ provider: 'deepseek', model: 'older' });
  expect(chat.read()[1]).toContain('当前实际在用:older');
});

test('a provider that the profile doesn’t know by name comes with its address in a fresh session', async () => {
  const chosen = { provider: 'custom:lan', model: 'm1' };
  runsOn({ provider: 'deepseek', model: 'older' });
  // This replaces the handler that `runsOn` has just installed, so it must come after that call.
  engine.methods['config.set'] = () => refuse(4000, 'No address is known for the provider custom:lan.');
  const chat = openPage({ ostrelSessionId: STORED_ID, sessionRoutePinned: true, ...chosen });
  // The earlier handler is kept, since the new one calls it for the actual reply.
  const before = engine.methods['session.resume'];
  engine.methods['session.resume'] = (...asked) => {
    // Only a resume that follows a close brings the chosen route. The first resume still finds the
    // old one, which forces the refused switch.
    if (engine.asked('session.close').length > 0) runsOn(chosen);
    return before?.(...asked) ?? {};
  };
  await chat.send('Go on');
  // The last resume names the provider, model and base address outright, so no further lookup by
  // provider name is needed.
  expect(engine.sent('session.resume').at(-1)).toMatchObject({ ...chosen, base_url: 'http://127.0.0.1:8000/v1' });
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('a switch that the engine wants confirmed says why', async () => {
  runsOn({ provider: 'deepseek', model: 'older' });
  // The reply is no error, but it isn't a switch either: the live route stays as it was. The
  // engine's reason is shown on a line below the page's own message.
  engine.methods['config.set'] = () => ({ confirm_required: true, confirm_message: 'It costs more.' });
  const chat = openPage({ sessionRoutePinned: true, provider: 'openai', routeMismatchMessage: () => 'Not switched.' });
  await chat.send('Hi');
  expect(chat.read()[1]).toBe('agent  ✗ Not switched.\nIt costs more.');
});

test('without a chosen model the engine takes its own, and nothing is checked', async () => {
  const chat = openPage({ provider: 'auto', model: '' });
  await chat.send('Hi');
  // With an empty model there is nothing to compare, so neither `session.route` nor `config.set`
  // appears, and the session stays unpinned.
  expect(engine.asked()).toEqual(['session.create', 'runtime.capabilities', 'prompt.submit']);
  expect(chat.options().sessionRoutePinned).toBe(false);
});

test('an old conversation that knows only its model is told where that runs', async () => {
  const record = { provider: 'custom', model: 'm1', baseUrl: 'http://127.0.0.1:8000/v1', apiModePresent: false };
  main.resolveSessionRouteMigration.mockResolvedValue({ ...record, provenance: 'library-unique' } as never);
  // The engine names no provider here, so the missing part must come from the migration record.
  runsOn({ provider: '' });
  await openPage({ ostrelSessionId: STORED_ID, profile: 'work' }).send('Go on');
  expect(main.resolveSessionRouteMigration).toHaveBeenCalledWith(STORED_ID, 'm1', 'work');
  const { baseUrl: base_url, provider, model } = record;
  // A route with its own base address is sent as separate fields, unlike the single `value` line
  // used for a provider known by name.
  expect(engine.sent('config.set')).toEqual([{ session_id: 'a1b2c3d4', provider, model, base_url }]);
  expect(main.setSessionRouteRecord.mock.calls.flat()).toContainEqual(
    expect.objectContaining({ provenance: 'library-unique' }),
  );
});

test.each(['remote', 'local'] as const)('a route that can’t be kept stops the message only here: %s', async (mode) => {
  // Storing the route fails in both modes. Remotely the prompt leaves all the same; locally it is
  // held back and the text is returned through `onUnsubmittedMessage`.
  main.setSessionRouteRecord.mockRejectedValue(new Error('Error invoking remote method: disk I/O error'));
  const chat = openPage({ connectionMode: mode });
  await chat.send('Hi');
  expect(engine.asked('prompt.submit')).toHaveLength(mode === 'remote' ? 1 : 0);
  if (mode === 'local') expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('Hi', [], expect.anything());
});

test('whether the model takes images must be certain for an image, and only for that', async () => {
  engine.methods['session.vision'] = () => refuse(4009, 'vision-session-busy');
  engine.methods['image.attach_bytes'] = () => ({ attached: true });
  const chat = openPage();
  await chat.send('Look', { attachments: [image as never] });
  // The refused question is asked a second time before the image message is given up.
  expect(engine.asked('session.vision')).toHaveLength(2);
  expect(chat.read()[1]).toBe('agent  ✗ 图片能力未能同步，这条消息尚未发送。请稍后重试。');
  await chat.send('Just text');
  // The count covers both messages, so it proves that the text went out and the image didn't,
  // though the engine still refuses the vision question.
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test.each([
  ['local', 4],
  ['remote', 3],
] as const)('what is changed at the model counts from the next message on: %s', async (connectionMode, questions) => {
  engine.methods['image.attach_bytes'] = () => ({ attached: true });
  const chat = openPage({ connectionMode });
  await chat.send('Hi');
  await chat.send('Hi');
  // The main process answers differently from here on, as if the setting had been changed between
  // two messages.
  main.getModelVisionCapability.mockResolvedValue(false as never);
  chat.transport.noteSavedModels();
  await chat.send('Hi');
  await chat.send('Look', { attachments: [image as never] });
  // Four messages cause just two reports to the engine: null while nothing is decided, then false
  // after the change. An unchanged answer isn't reported again.
  expect(engine.sent('session.vision').map((it) => it.supports_vision)).toEqual([null, false]);
  expect(main.getModelVisionCapability).toHaveBeenCalledTimes(questions);
});

test.each([
  ['has just started gets a second look', 'runtime-identity-unavailable', 1],
  ['has the credentials of before is connected anew', 'runtime-identity-mismatch', 2],
])('a managed model whose engine %s', async (_, code, connections) => {
  const managed = { provider: 'deepseek', route_kind: 'managed', credential_slot: 'deepseek', base_url: '' };
  const info = told(managed);
  // The managed route is given both at creation and when the route is read, so no switch is needed
  // and the ownership check alone decides.
  engine.methods['session.create'] = () => ({ session_id: 'a1b2c3d4', stored_session_id: STORED_ID, info });
  engine.methods['session.route'] = () => info;
  const slots = { id: 'quorvel-managed-deepseek-zai', version: 1, slots: ['deepseek'] };
  engine.methods['runtime.capabilities'] = () => ({ desktop_contract: 7, managed: slots });
  // The first check fails with the case's code and the later ones match. Both cases therefore need
  // two checks, but only the mismatch starts the dashboard a second time.
  const evidence = vi.fn().mockResolvedValueOnce({ match: false, code });
  Object.assign(main, { getRuntimeRouteOwnershipEvidence: evidence.mockResolvedValue({ match: true }) });
  const chat = openPage({ provider: 'deepseek', baseUrl: '' });
  await chat.send('Hi');
  expect(evidence).toHaveBeenCalledTimes(2);
  expect(main.startDashboard).toHaveBeenCalledTimes(connections);
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('a folder that the engine doesn’t take stops the message', async () => {
  const onContextFolderUnavailable = vi.fn();
  const chat = openPage({ contextFolder: '/work', onContextFolderUnavailable });
  await chat.send('Hi');
  expect(onContextFolderUnavailable).toHaveBeenCalledWith('/work');
  // The fixture's session doesn't report `/work` as its folder, so the message stops before the
  // prompt.
  expect(engine.asked('prompt.submit')).toEqual([]);

  const create = engine.methods['session.create'];
  // The trailing slash is deliberate: `/work/` must count as the same folder as `/work`. The rest
  // of the creation reply is kept.
  engine.methods['session.create'] = (it) => ({ ...create?.(it), info: sessionInfo({ cwd: '/work/' }) });
  await chat.send('Again');
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});
