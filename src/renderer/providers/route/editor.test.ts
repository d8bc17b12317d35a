/*
 * Runs the route editor against a small engine that remembers its route and its `.env`, and checks
 * which writes reach it and in which order. Most tests load and open an editor with `open`, edit
 * or choose something, then complete or cancel, and look at the recorded calls, the engine's route
 * or the editor's state. The last ones build their own stub, for a reading that fails and for a
 * switch that has to wait.
 */
import { expect, test, vi } from 'vitest';
import type { ActiveModelConfig } from '../../../shared/models/model-route.ts';
import { PROVIDER_BASE_URLS } from '../../../shared/models/providers.ts';
import { stubApi } from '../../api.fixture.ts';
import type { RouteDraft } from './draft.ts';
import { createRouteEditor } from './editor.ts';

/**
 * The saved rows name this address as their managed endpoint, which is what makes the route
 * MANAGED count as managed.
 */
const RELAY = 'https://relay.example/v1';
const HERE = 'http://localhost:9000/v1';
const MANAGED = { provider: 'deepseek', model: 'flash', baseUrl: RELAY };
const BOUND = { provider: 'custom:localhost', model: 'small', baseUrl: HERE };
const ROWS = ['flash', 'pro'].map((model) => ({ provider: 'deepseek', model, baseUrl: '', managedEndpoint: RELAY }));
/**
 * In the order in which a full commit makes them; some tests compare the recorded writes with this
 * list itself.
 */
const WRITES = ['setEnv', 'bindPersonalProvider', 'setModelConfigDetailed', 'addModel'];

/**
 * The caller's `env` object is the store itself: `setEnv` writes into it, so a test can read the
 * result from it or change it behind the editor's back.
 */
async function open(first: ActiveModelConfig, env: Record<string, string> = {}, readiness: object = { ok: true }) {
  // An object around the route, so that a switch can replace it and the next `getModelConfig`
  // reads the new one. The commit needs that, as it compares what it applied with what is in
  // force.
  const engine = { route: first };
  const addModel = vi.fn();
  const { asked } = stubApi({
    getEnv: () => env,
    setEnv: (key: string, value: string) => Boolean(Object.assign(env, { [key]: value })),
    listModels: () => ROWS,
    validateChatReadiness: () => readiness,
    getModelConfig: () => engine.route,
    bindPersonalProvider: ({ provider }: RouteDraft) => `custom:${provider.replace('custom:', '')}`,
    setModelConfigDetailed(provider: string, model: string, baseUrl: string) {
      engine.route = { provider, model, baseUrl };
      return { ok: true, authoritativeConfig: engine.route };
    },
    addModel,
  });
  const editor = createRouteEditor('work', true);
  await editor.load();
  editor.open();
  // The arguments of each call of that name, without the name itself.
  const calls = (name: string) => asked.mock.calls.filter((call) => call[0] === name).map(([, args]) => args);
  const writes = () => asked.mock.calls.map(([name]) => name).filter((name) => WRITES.includes(name));
  return { ...editor, engine, addModel, calls, writes };
}

// The user's own key for the vendor lies in `.env`, and still nothing may be bound. The model
// "pro" goes out with the empty address of its saved row instead of the relay's, and no row is
// added, as there is one.
test('the managed route stays managed: untouched when nothing is edited, by its saved model when that is', async () => {
  const editor = await open(MANAGED, { QUORVEL_BYOK_DEEPSEEK_API_KEY: 'mine' });
  expect(await editor.completeModelEdit()).toBe(true);
  expect(editor.writes()).toEqual([]);
  editor.edit({ model: 'pro' });
  await editor.completeModelEdit();
  expect(editor.writes()).toEqual(['setModelConfigDetailed']);
  expect(editor.calls('setModelConfigDetailed')).toEqual([['deepseek', 'pro', '', 'work']]);
});

// The whole list of writes is expected, with `setEnv` at its head: the key has to be stored before
// the binding is made. The binding carries it without the blanks that were typed around it.
test('a typed key is stored first and goes with the binding', async () => {
  const editor = await open(BOUND);
  editor.edit({ baseUrl: 'https://api.groq.com/openai/v1' });
  editor.ownKeys.change(editor.keyVariable(), ' sk-new ');
  await editor.completeModelEdit();
  expect(editor.writes()).toEqual(WRITES);
  expect(editor.calls('bindPersonalProvider')[0]?.[0]).toMatchObject({ key: 'sk-new' });
});

test.each(['http://localhost:9001/v1', 'https://llm.maker.com.invalid/v1'])(
  'another server gets a name of its own, and its key never stands under one that others share: %s',
  async (baseUrl) => {
    const editor = await open(BOUND, { CUSTOM_API_KEY: 'for another server', COM_API_KEY: 'for a third' });
    editor.edit({ baseUrl, model: 'maker/large' });
    // Empty means that the key has no place in `.env` yet, although two keys with general names
    // lie there. It is held in the editor's state until the binding names a variable for it.
    expect(editor.keyVariable()).toBe('');
    editor.holdKey('sk-new');
    // Two presses at once must make one commit: each write is expected a single time. `setEnv` is
    // missing from the list, as the held key travels in the binding.
    await Promise.all([editor.completeModelEdit(), editor.completeModelEdit()]);
    expect(editor.writes()).toEqual(WRITES.slice(1));
    expect(editor.calls('bindPersonalProvider')[0]?.[0]).toMatchObject({ provider: 'custom', key: 'sk-new' });
    // The row takes its name from the last part of "maker/large".
    expect(editor.calls('addModel')[0]?.[0]).toBe('large');
    expect(editor.state.get()).toMatchObject({ editing: false, saved: true, waitingKey: undefined });
  },
);

test('a key that was typed for one server goes to no preset that is pressed afterwards', async () => {
  const editor = await open(BOUND);
  editor.edit({ baseUrl: 'http://localhost:9001/v1' });
  editor.holdKey('typed');
  // Only the path changes, from v1 to v2, so the held key still belongs to the same server and
  // stays. The press on a preset afterwards leads to another server, and the key is dropped.
  editor.edit({ baseUrl: 'http://localhost:9001/v2' });
  expect(editor.state.get().waitingKey).toBe('typed');
  editor.choose('ollama');
  await editor.completeModelEdit();
  expect(editor.calls('bindPersonalProvider')[0]?.[0]).toMatchObject({ provider: 'ollama', key: undefined });
});

// The route in force names its own key variable, and that name is used instead of one derived from
// the address. The first press takes the held key into the binding, so the second finds nothing
// left to bind.
test('a mended key is bound once', async () => {
  const editor = await open({ ...BOUND, keyVariable: 'SHARED_KEY' }, { SHARED_KEY: 'wrong' });
  expect(editor.keyVariable()).toBe('SHARED_KEY');
  editor.holdKey('right');
  await editor.completeModelEdit();
  await editor.completeModelEdit();
  expect(editor.calls('bindPersonalProvider')).toEqual([[{ ...BOUND, key: 'right', formerUrl: HERE }, 'work']]);
});

// In the second case nothing is edited: the vendor is in force under its plain name, and
// completing alone has to bind it so that the user's key is used. The engine's route then says
// "custom:zai", while the draft goes on showing "zai".
test.each([
  ['is chosen', BOUND, true],
  ['is in force without it', { provider: 'zai', model: 'glm', baseUrl: PROVIDER_BASE_URLS.zai ?? '' }, false],
])('an own GLM key binds the vendor that %s', async (_, route, chooses) => {
  const editor = await open(route, { QUORVEL_BYOK_GLM_API_KEY: 'mine' });
  if (chooses) editor.choose('zai');
  await editor.completeModelEdit();
  expect(editor.engine.route).toMatchObject({ provider: 'custom:zai', baseUrl: PROVIDER_BASE_URLS.zai });
  expect(editor.state.get().draft.provider).toBe('zai');
});

// The columns are the chip, the provider in the saved route, the address and the key's variable.
// The first service is saved as a bound provider, the other three under their plain names.
test.each([
  ['zhipu', 'custom:zhipu', 'https://open.bigmodel.cn/api/paas/v4', 'QUORVEL_BYOK_GLM_API_KEY'],
  ['kimi', 'kimi', 'https://api.moonshot.cn/v1', 'KIMI_API_KEY'],
  ['minimax-cn', 'minimax-cn', 'https://api.minimaxi.com/v1', 'MINIMAX_CN_API_KEY'],
  ['dashscope', 'dashscope', 'https://dashscope.aliyuncs.com/compatible-mode/v1', 'DASHSCOPE_API_KEY'],
])(
  'the mainland service of %s is reached by its chip and by its address, and named in the route',
  async (chip, provider, baseUrl, key) => {
    // Both ways must end in the same route and the same key. Each round gets an empty `.env`, so
    // the comparison shows what that round alone has stored.
    for (const typed of [false, true]) {
      const env: Record<string, string> = {};
      const editor = await open(BOUND, env);
      if (typed) editor.edit({ baseUrl });
      else editor.choose(chip);
      editor.keys.change(editor.keyVariable(), 'mine');
      await editor.completeModelEdit();
      expect(editor.engine.route).toMatchObject({ provider, baseUrl });
      expect(env).toEqual({ [key]: 'mine' });
      expect(editor.state.get().draft.provider).toBe(chip);
    }
  },
);

// A model of one blank counts as empty, and "localhost:80" lacks the scheme that an address needs.
// The address is listed before the model, as `missingIn` puts it.
test('a blank model and a half-typed address are asked for, and nothing is sent', async () => {
  const editor = await open(BOUND);
  editor.edit({ model: ' ', baseUrl: 'localhost:80' });
  expect(await editor.completeModelEdit()).toBe(false);
  expect([editor.state.get().missing, editor.writes()]).toEqual([['baseUrl', 'model'], []]);
});

test.each([
  ['finishes', undefined],
  ['notices a change elsewhere', 'selectionChanged'],
])('after a failure of the library the second press %s without switching again', async (_, failure) => {
  const editor = await open(BOUND);
  editor.choose('deepseek');
  // Refuses once, after the switch has gone through. The commit keeps its receipt, so the second
  // press starts at the library.
  editor.addModel.mockRejectedValueOnce(new Error('disk full'));
  await editor.completeModelEdit();
  expect(editor.state.get()).toMatchObject({ failure: 'librarySaveFailed', editing: true });
  // An API mode that appears is enough for the route to count as changed elsewhere, though
  // provider, model and address are the same.
  if (failure) editor.engine.route = { ...editor.engine.route, apiMode: 'chat_completions' };
  await editor.completeModelEdit();
  expect(editor.state.get().failure).toBe(failure);
  // Holds in both cases: neither the finished attempt nor the one that gives up may switch a
  // second time.
  expect(editor.calls('setModelConfigDetailed')).toHaveLength(1);
});

test('the server in force that chats refuse for want of a key is bound without one, and only then', async () => {
  const editor = await open(BOUND, {}, { ok: false, code: 'MISSING_API_KEY' });
  await editor.completeModelEdit();
  // The binding has no key to carry: `toEqual` lets a property that is undefined pass as absent.
  // With chats ready, the same press on an unedited route writes nothing.
  expect(editor.calls('bindPersonalProvider')).toEqual([[{ ...BOUND, formerUrl: HERE }, 'work']]);
  const other = await open(BOUND);
  await other.completeModelEdit();
  expect(other.writes()).toEqual([]);
});

const VENDOR = { provider: 'openai', model: 'large', baseUrl: '' };
type Keys = Awaited<ReturnType<typeof open>>;
// `keys` and `ownKeys` write to the same variable, and cancelling undoes what came through
// `ownKeys` alone. Each row gives the typing and the value that must be left: after "new" from the
// card and "newer" from the editor's field, "new" remains.
test.each<[string, (keys: Keys, env: Record<string, string>) => unknown, string]>([
  ['takes back what its field was given', ({ ownKeys }) => ownKeys.change('OPENAI_API_KEY', 'wrong'), 'old'],
  ['leaves what the card beside it was given', ({ keys }) => keys.change('OPENAI_API_KEY', 'new'), 'new'],
  [
    'takes back only its own part',
    ({ keys, ownKeys }) => [keys.change('OPENAI_API_KEY', 'new'), ownKeys.change('OPENAI_API_KEY', 'newer')],
    'new',
  ],
  [
    'leaves what somebody else has stored since',
    async ({ ownKeys, keys }, env) => {
      ownKeys.change('OPENAI_API_KEY', 'wrong');
      // Stores "wrong" first, so that the change by hand really comes later. Cancelling then meets
      // a value that isn't the editor's, and must not put "old" over it.
      await keys.flush();
      env.OPENAI_API_KEY = 'by hand';
    },
    'by hand',
  ],
])('cancelling an edit %s', async (_, type, left) => {
  const env = { OPENAI_API_KEY: 'old' };
  const editor = await open(VENDOR, env);
  await type(editor, env);
  // What was typed is in `.env` before the cancel, which therefore has to write the former value
  // back and not just forget a waiting edit.
  await editor.keys.flush();
  await editor.cancel();
  expect(env).toEqual({ OPENAI_API_KEY: left });
});

// Completing an edit settles its key. The next edit starts from "new", so cancelling it has
// nothing to take back.
test('cancelling an edit leaves the key that an earlier one was done with', async () => {
  const env = { ANTHROPIC_API_KEY: 'old' };
  const editor = await open({ provider: 'anthropic', model: 'large', baseUrl: '' }, env);
  editor.ownKeys.change(editor.keyVariable(), 'new');
  expect(await editor.completeModelEdit()).toBe(true);
  editor.open();
  await editor.cancel();
  expect(env).toEqual({ ANTHROPIC_API_KEY: 'new' });
});

test('while the keys can’t be read, there is nothing to edit, and nothing is written', async () => {
  // The first reading fails and later ones succeed, so the editor can be "ready" by the time the
  // cancel is through.
  const getEnv = vi.fn().mockRejectedValueOnce(new Error('locked')).mockResolvedValue({ OPENAI_API_KEY: 'old' });
  const { asked } = stubApi({ getEnv, getModelConfig: () => VENDOR, listModels: () => [] });
  const editor = createRouteEditor('work', true);
  await editor.load();
  expect(editor.state.get().status).toBe('unreadable');
  editor.open();
  await editor.cancel();
  expect(asked.mock.calls.filter(([name]) => WRITES.includes(name))).toEqual([]);
  expect(editor.state.get()).toMatchObject({ status: 'ready', editing: false });
});

test('a reading that ends while the user types leaves what is typed', async () => {
  const editor = await open(BOUND);
  // Ends the edit that `open` began. The typing below then starts one without a call of `open`,
  // and the reading after it must respect that one too.
  await editor.cancel();
  editor.edit({ model: 'typed' });
  await editor.load();
  expect(editor.state.get().draft.model).toBe('typed');
});

test('a server that the agent’s work keeps from becoming the default says so, until it is', async () => {
  vi.useFakeTimers();
  const change = Promise.withResolvers<object>();
  stubApi({
    getEnv: () => ({}),
    // Answers with the same route throughout. The switch below reports that route as well, so the
    // commit finds the two in agreement.
    getModelConfig: () => BOUND,
    listModels: () => [],
    validateChatReadiness: () => ({ ok: true }),
    bindPersonalProvider: () => BOUND.provider,
    setModelConfigDetailed: () => change.promise,
    isEngineRenewalWaiting: () => true,
  });
  const editor = createRouteEditor('work', true);
  await editor.load();
  editor.edit({ model: 'large' });
  const saved = editor.completeModelEdit();
  // Longer than the 4000 ms that `whenKeptWaiting` lets pass before it asks whether the engine is
  // waiting. The switch is still open at this point.
  await vi.advanceTimersByTimeAsync(5000);
  expect(editor.state.get().committing).toBe('waiting');
  change.resolve({ ok: true, authoritativeConfig: BOUND });
  expect([await saved, editor.state.get().committing]).toEqual([true, undefined]);
  vi.useRealTimers();
});
