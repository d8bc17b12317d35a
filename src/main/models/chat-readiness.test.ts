/*
 * Writes config files and keys into a test profile and checks what the readiness check and the
 * choice of an API mode make of them. The code under test reads these files itself, so each case
 * is a combination of config.yaml, .env and sometimes desktop.json or models.json.
 */
import { expect, test, vi } from 'vitest';
import { catalogDefaultSettlement } from '../cloud/index.ts';
import { checkChatReadiness, settledChatReadiness } from './chat-readiness.ts';
import { useTestProfile } from './profile.fixture.ts';
import { resolveRequestedModelApiMode } from './requested-api-mode.ts';

// Only the settlement is replaced, and the rest of the module stays real for the managed service's
// test. Without an implementation the mock returns undefined, which means that there is nothing to
// wait for.
vi.mock('../cloud/index.ts', async (original) => ({ ...(await original()), catalogDefaultSettlement: vi.fn() }));

const profile = useTestProfile();
/**
 * The spaces and capitals are deliberate: the check trims and lowers the name, so the message
 * below says "openai".
 */
const OPENAI = { provider: ' OpenAI ', default: 'm' };
/**
 * The address is in a private network. The check for a box's former model therefore has to run
 * ahead of the one that lets local servers pass without a key.
 */
const BOX = { provider: 'quorvel-box-chat', default: 'm', base_url: 'http://10.0.0.2:18500/v1' };
const LAN = { name: 'lan', base_url: 'https://lan.example/v1' };

// An expectation names only the fields that matter to its row: the first one leaves out the
// unconfigured flag, which that answer carries too. A key of nothing but spaces counts as missing,
// and a key_env of the named provider replaces the name LAN_API_KEY.
test.each<[name: string, config: object, env: string, expected: object]>([
  ['no provider', {}, '', { ok: true }],
  ['no model', { model: { provider: 'openai' } }, '', { code: 'NO_ACTIVE_MODEL', fixLocation: 'models' }],
  [
    'an address that programs read differently',
    { model: { ...OPENAI, base_url: 'https://api.openai.com\\@keys.invalid/v1' } },
    'OPENAI_API_KEY=x\n',
    { code: 'NO_ACTIVE_MODEL' },
  ],
  [
    'no key',
    { model: OPENAI },
    'OPENAI_API_KEY= \n',
    {
      code: 'MISSING_API_KEY',
      expectedEnvKey: 'OPENAI_API_KEY',
      message: 'Missing OPENAI_API_KEY for openai. Set it in Providers.',
    },
  ],
  ['a key', { model: OPENAI }, 'OPENAI_API_KEY=x\n', { ok: true }],
  ['a key beside the model', { model: { ...OPENAI, provider: 'openai', api_key: 'x' } }, '', { ok: true }],
  [
    'a server at home',
    { model: { provider: 'custom', default: 'm', base_url: 'http://10.0.0.7/v1' } },
    '',
    { ok: true },
  ],
  ["a box's model that is gone", { model: BOX }, '', { code: 'BOX_MODEL_GONE' }],
  [
    "the user's own provider of a box's name",
    { model: BOX, custom_providers: [{ name: BOX.provider }] },
    '',
    { ok: true },
  ],
  ['a sign-in of the engine', { model: { provider: 'qwen-oauth', default: 'm' } }, '', { ok: true }],
  ['a provider nobody knows', { model: { provider: 'bedrock', default: 'm' } }, '', { ok: true }],
  [
    'a named provider',
    { model: { provider: 'custom:lan', default: 'm' }, custom_providers: [LAN] },
    '',
    {
      expectedEnvKey: 'LAN_API_KEY',
    },
  ],
  [
    'a named provider with a key name',
    {
      model: { provider: 'custom:lan', default: 'm' },
      custom_providers: [{ ...LAN, key_env: 'MY_KEY' }],
    },
    'MY_KEY=x\n',
    { ok: true },
  ],
  ['an API mode from the future', { model: { ...OPENAI, api_mode: 'telepathy' } }, '', { ok: true }],
])('%s', (_, config, env, expected) => {
  // A route that can't be checked is reported with a warning and then counts as ready; the spy
  // keeps that warning out of the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  profile.write('config.yaml', config);
  // Written for every row, even when empty, so that no key of an earlier row decides the result.
  profile.write('.env', env);
  expect(checkChatReadiness('default')).toMatchObject(expected);
});

test('a profile may send without a model, but is led to one until it has it, whatever keys it has', () => {
  profile.write('profiles/work/config.yaml', '# Nothing yet.\n');
  expect(checkChatReadiness('work')).toEqual({ ok: true, unconfigured: true });
  // With "auto" and neither model nor address the answer is given before any key is looked up, so
  // the stored one changes nothing.
  profile.write('config.yaml', { model: { provider: 'auto' } });
  profile.write('.env', 'GROQ_API_KEY=k\n');
  expect(checkChatReadiness('default')).toEqual({ ok: true, unconfigured: true });
  profile.write('config.yaml', { model: { provider: 'groq', default: 'm' } });
  // The comparison is for the whole object here, because the flag has to be gone once a model is
  // set.
  expect(checkChatReadiness('default')).toEqual({ ok: true });
});

test('a default profile that is being given its first model is asked about afterwards', async () => {
  profile.write('config.yaml', '# Nothing yet.\n');
  async function choose() {
    // Puts the write off until after the call has returned. A caller that didn't await the
    // settlement would check the file too early and still find no model.
    await Promise.resolve();
    profile.write('config.yaml', { model: { ...OPENAI, api_key: 'x' } });
    return 'applied' as const;
  }
  // Serves the first call only. The second one below gets undefined, so the first answer stands,
  // unconfigured as it is.
  vi.mocked(catalogDefaultSettlement).mockImplementationOnce(choose);
  expect(await settledChatReadiness('default')).toEqual({ ok: true });
  profile.write('config.yaml', { model: {} });
  expect(await settledChatReadiness('default')).toEqual({ ok: true, unconfigured: true });
});

test("a conversation's own route is asked about instead of the profile's", () => {
  profile.write('config.yaml', { model: OPENAI });
  // The profile's own route would miss OPENAI_API_KEY, so the other key name shows that the
  // override was used.
  expect(checkChatReadiness('default', { provider: 'groq', model: 'm', baseUrl: '' })).toMatchObject({
    expectedEnvKey: 'GROQ_API_KEY',
  });
});

test('the managed service needs a sign-in, and an engine elsewhere nothing of this machine', () => {
  const relay = 'https://relay.example/v1';
  profile.write('.env', `QUORVEL_IDENTITY_URL=https://id.example\nQUORVEL_NEWAPI_BASE_URL=${relay}\n`);
  profile.write('config.yaml', { model: { provider: 'deepseek', default: 'm', base_url: relay } });
  expect(checkChatReadiness('default')).toMatchObject({ code: 'LOGIN_REQUIRED', fixLocation: 'setup' });
  // A remote connection is answered before the relay, the session or the route is looked at.
  profile.write('desktop.json', { connectionMode: 'remote' });
  expect(checkChatReadiness('default')).toEqual({ ok: true });
});

// An empty string and undefined are different answers. The model "m" is the active route, so
// nothing is decided for it, while "saved" and "other" get an explicit empty mode instead of the
// active chat_completions.
test.each<[name: string, route: object, expected: string | undefined]>([
  ['named', { apiMode: ' codex_responses ' }, 'codex_responses'],
  ['taken away', { apiMode: '' }, ''],
  ['left to a saved model without one', { model: 'saved' }, ''],
  ['left to the route that is active already', {}, undefined],
  ['left to another route', { model: 'other' }, ''],
])('the API mode of a switch, %s', (_, route, expected) => {
  profile.write('config.yaml', { model: { ...OPENAI, api_mode: 'chat_completions' } });
  profile.write('models.json', [{ id: 'a', name: 'A', provider: 'openai', model: 'saved', baseUrl: '' }]);
  // The row's fields come last and so replace the defaults.
  const asked = { provider: 'openai', model: 'm', baseUrl: '', ...route };
  expect(resolveRequestedModelApiMode('local', asked, 'default')).toBe(expected);
});
