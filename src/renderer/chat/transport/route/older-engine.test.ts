/*
 * Runs a chat page against a scripted engine that has no `session.route`, and checks which
 * requests go out, in what order, and when a prompt is held back. `olderEngine` installs handlers
 * that share one running model: a switch through `slash.exec` or `config.set` changes it, and
 * `model.options` tells it. A test scripts the engine before it sends, may replace single handlers
 * afterwards, and then reads the recorded requests.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ModelOptions } from '../../../../shared/dashboard/protocol.ts';
import { RUNTIME_ID, refuse, type ScriptedEngine, STORED_ID, scriptEngine } from '../engine.fixture.ts';
import { openPage, stubMainProcess } from '../page.fixture.ts';

let engine: ScriptedEngine;

beforeEach(() => {
  engine = scriptEngine();
  stubMainProcess();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => vi.unstubAllGlobals());

const LAB = 'http://127.0.0.1:8000/v1';
/**
 * `model.options` hands out this same array, so an entry pushed during a test shows in the next
 * answer and stays for later tests.
 */
const providers = [{ slug: 'custom:lab', api_url: `${LAB}/`, models: ['m1'] }];
const byName = { provider: 'deepseek', model: 'm1', baseUrl: '', apiMode: undefined };

/** An engine of this level, whose sessions run on another model until a switch is asked for. */
function olderEngine(level: number, before: ModelOptions = { provider: 'openai', model: 'other' }) {
  // From level 4 on the engine also tells its API mode. `provesRoute` accepts no answer without
  // one, so a switch there could not be confirmed if this were left out.
  const told = { ...(level > 0 && { desktop_contract: level }), ...(level >= 4 && { api_mode: 'chat_completions' }) };
  let live = before;
  const take = (command: unknown) => {
    // The pattern isn't tied to the start, so it reads both "model m1 --provider deepseek
    // --session" and the same text without "model" as m1 on deepseek.
    const [, model, provider] = /(\S+) --provider (\S+) --session$/.exec(String(command)) ?? [];
    live = { provider, model, ...(provider === 'custom:lab' && { base_url: LAB }) } as ModelOptions;
    return {};
  };
  const opened = { session_id: RUNTIME_ID, stored_session_id: STORED_ID, info: told };
  // A second call replaces these handlers and puts the running model back to `before`, but leaves
  // others, such as `prompt.submit`, as the test set them.
  Object.assign(engine.methods, {
    'session.create': () => opened,
    'session.resume': () => opened,
    'session.route': () => refuse(-32601, 'unknown method: session.route'),
    'model.options': () => ({ ...told, ...live, providers }),
    'config.set': ({ value }: { value: string }) => take(value),
    'slash.exec': ({ command }: { command: string }) => take(command),
  });
}

test.each([
  [0, 'slash.exec', { command: 'model m1 --provider deepseek --session' }],
  [3, 'config.set', { key: 'model', value: 'm1 --provider deepseek --session' }],
  [5, 'config.set', { key: 'model', value: 'm1 --provider deepseek --session' }],
])('at level %i a chat’s model is switched by "%s", once, and read back', async (level, method, asked) => {
  olderEngine(level);
  const chat = openPage(byName);
  await chat.send('Hi');
  expect(engine.asked()).toEqual(['session.create', 'model.options', method, 'model.options', 'prompt.submit']);
  expect(engine.sent(method)).toEqual([{ session_id: RUNTIME_ID, ...asked }]);
  // Clears the record, so that the second message is judged alone: one reading shows m1 still
  // running, and no switch follows.
  engine.requests.length = 0;
  await chat.send('More');
  expect(engine.asked()).toEqual(['model.options', 'prompt.submit']);
});

test('a chat that is opened again runs on the model that it shows, also after the engine has lost its session', async () => {
  olderEngine(5);
  const read = Promise.withResolvers<void>();
  const chat = openPage({ ...byName, model: 'default', ostrelSessionId: STORED_ID, whenRouteKnown: read.promise });
  let lost = true;
  engine.methods['prompt.submit'] = () => {
    if (!lost) return { status: 'streaming' };
    lost = false;
    // The engine comes back with its session on openai again, which is why the model has to be
    // switched a second time before the prompt is repeated.
    olderEngine(5);
    return refuse(4001, 'session not found');
  };
  const sent = chat.send('Go on');
  await vi.waitFor(() => expect(engine.asked('session.resume')).toHaveLength(1));
  // The choice must change before the wait ends, because `ensureSelectedModel` reads it right
  // after `whenRouteKnown`. Otherwise "default" could be taken for the chat's model.
  chat.render(byName);
  read.resolve();
  await sent;
  const switched = expect.objectContaining({ value: 'm1 --provider deepseek --session' });
  expect(engine.sent('config.set')).toEqual([switched, switched]);
  expect(engine.asked().slice(-2)).toEqual(['model.options', 'prompt.submit']);
});

test('an engine that says nothing of itself takes a message also after it has lost the session', async () => {
  olderEngine(0);
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, stored_session_id: STORED_ID, info: null });
  // The running request is already counted here: the first prompt sees 1 and is refused, the
  // second sees 2 and streams.
  engine.methods['prompt.submit'] = () =>
    engine.asked('prompt.submit').length > 1 ? { status: 'streaming' } : refuse(4001, 'session not found');
  const chat = openPage({ ...byName, ostrelSessionId: STORED_ID });
  await chat.send('Go on');
  expect(engine.asked('prompt.submit')).toHaveLength(2);
  expect(chat.options().onUnsubmittedMessage).not.toHaveBeenCalled();
});

test('a server of the user’s own needs an engine that proves addresses, and the id that this has for it', async () => {
  olderEngine(3);
  const chat = openPage();
  await chat.send('Hi');
  expect(chat.read()[1]).toContain('改选引擎按名称识别的提供商的模型');
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('Hi', [], expect.anything());
  // The refusal follows the first reading of the options, so neither a switch nor a prompt goes
  // out.
  expect(engine.asked()).toEqual(['session.create', 'model.options']);

  // A provider's own address is no more than its name, be it the usual one or the engine's.
  providers.push({ slug: 'deepseek', api_url: 'http://10.0.0.9', models: [] });
  for (const baseUrl of ['https://api.deepseek.com/v1', 'http://10.0.0.9', 'http://10.0.0.8']) {
    chat.render({ ...byName, baseUrl });
    await chat.send('Hi');
  }
  expect(engine.asked('prompt.submit')).toHaveLength(2);

  olderEngine(4);
  await openPage().send('Hi');
  // Looks at the last switch, since those of the level 3 page are still in the record.
  expect(engine.sent('config.set').at(-1)).toMatchObject({ value: 'm1 --provider custom:lab --session' });
  expect(engine.asked('prompt.submit')).toHaveLength(3);
});

test('the command’s process may end once; a switch that the engine doesn’t make stops the message', async () => {
  olderEngine(0);
  const { 'slash.exec': works = () => ({}) } = engine.methods;
  engine.methods['slash.exec'] = () => {
    engine.methods['slash.exec'] = works;
    // The wording matters: `isDashboardSlashWorkerExitError` matches it, which leads to a fresh
    // session instead of a failed message.
    throw new Error('slash worker exited with code 1');
  };
  await openPage(byName).send('Hi');
  expect([engine.asked('session.close').length, engine.asked('prompt.submit').length]).toEqual([1, 1]);

  // Answers without touching the running model, so the options still tell m1 when m2 is wanted, in
  // the fresh session too.
  engine.methods['slash.exec'] = () => ({ output: 'No such model' });
  const onRouteMismatch = vi.fn();
  const chat = openPage({ ...byName, model: 'm2', onRouteMismatch });
  await chat.send('Hi');
  expect(onRouteMismatch).toHaveBeenCalledWith({ provider: 'deepseek', model: 'm1' });
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('an engine too busy to list its models gets the prompt all the same', async () => {
  vi.useFakeTimers();
  try {
    olderEngine(4);
    engine.methods['model.options'] = () => new Promise(() => {});
    const sent = openPage(byName).send('Hi');
    // Reaches the limit that `readOptions` sets. The timeout counts as confirmed there, and no
    // switch is sent.
    await vi.advanceTimersByTimeAsync(8000);
    await sent;
    expect(engine.asked('prompt.submit')).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});
