import { expect, test, vi } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createConfigHealthHandlers } from './handlers.ts';

const home = useTestHome();
const [keysChanged, checkedAgain] = [vi.fn(async () => {}), vi.fn(async () => {})];
const { local, everywhere } = createConfigHealthHandlers({ getAppLocale: () => 'en', keysChanged, checkedAgain });
const report = () => local['get-config-health']('default');
const GROQ = 'model: {provider: groq, default: m, base_url: "https://api.groq.com/openai/v1"}\n';
const OWN_GLM = `model: {provider: "custom:zai", default: m, base_url: "https://api.z.ai/api/paas/v4"}
custom_providers: [{name: zai, base_url: "https://api.z.ai/api/paas/v4", key_env: QUORVEL_BYOK_GLM_API_KEY}]
`;
/**
 * Put into most cases, because without a server key the report would also hold
 * EMPTY_API_SERVER_KEY.
 */
const SERVER_KEY = 'API_SERVER_KEY=s\n';

function given(config: string, env: string) {
  home.write('config.yaml', config);
  home.write('.env', env);
}

// The codes must match exactly and in order, so an extra finding fails a row too. In the rows with
// a wrong key, MODEL_KEY_MISSING alone means that no mismatch fix was offered for it.
test.each<[name: string, config: string, env: string, codes: string[]]>([
  ['all is well', GROQ, `${SERVER_KEY}GROQ_API_KEY=k\n`, []],
  ['an own key where its provider reads it', OWN_GLM, `${SERVER_KEY}QUORVEL_BYOK_GLM_API_KEY=k\n`, []],
  ['no server key', '', '', ['EMPTY_API_SERVER_KEY']],
  ['a bot token is no model key', GROQ, `${SERVER_KEY}SLACK_BOT_TOKEN=t\n`, ['MODEL_KEY_MISSING']],
  ['another maker’s key is not offered', GROQ, `${SERVER_KEY}QUORVEL_BYOK_DEEPSEEK_API_KEY=k\n`, ['MODEL_KEY_MISSING']],
  ['nor is one that no list names', GROQ, `${SERVER_KEY}GITHUB_TOKEN=k\n`, ['MODEL_KEY_MISSING']],
  ['nor one a letter off', GROQ, `${SERVER_KEY}GROK_API_KEY=k\n`, ['MODEL_KEY_MISSING']],
  ['nor nobody’s', GROQ, `${SERVER_KEY}LLM_API_KEY=k\n`, ['MODEL_KEY_MISSING']],
  ['nor is a tool’s', GROQ, `${SERVER_KEY}TAVILY_API_KEY=k\n`, ['MODEL_KEY_MISSING']],
  ['the key comes from a command', `${GROQ}secrets: {command: [echo, GROQ_API_KEY=k]}\n`, SERVER_KEY, []],
  ['the command fails', 'secrets: {command: ["false"]}\n', SERVER_KEY, ['SECRETS_COMMAND_FAILED']],
])('%s', async (_, config, env, codes) => {
  given(config, env);
  expect((await report()).issues.map(({ code }) => code)).toEqual(codes);
});

test('a file that can not be read is named with its line, and never quoted', async () => {
  given('a: 1\nb: secret: 2\n', `${SERVER_KEY}\nKEY="secret\n`);
  const { issues, summary } = await report();
  expect(issues).toMatchObject([
    { message: 'config.yaml can’t be read at line 2.', locations: [home.path('config.yaml')] },
    { message: '.env can’t be read at line 3.' },
  ]);
  // The broken YAML is the error; the broken `.env` is only a warning, since the engine still runs
  // with it.
  expect(summary).toEqual({ errors: 1, warnings: 1, infos: 0 });
  expect(JSON.stringify(issues)).not.toContain('secret');
});

test.each<[code: string, config: string, env: string, fixed: Record<string, string>]>([
  [
    'UI_RUNTIME_ENVKEY_MISMATCH',
    OWN_GLM,
    `${SERVER_KEY}ZHIPU_API_KEY=0123456789abcdef\n`,
    { QUORVEL_BYOK_GLM_API_KEY: '0123456789abcdef' },
  ],
  [
    'UI_RUNTIME_ENVKEY_MISMATCH',
    'model: {provider: huggingface, default: m, base_url: "https://router.huggingface.co/v1"}\n',
    `${SERVER_KEY}HUGGINGFACE_TOKEN=k\n`,
    { HF_TOKEN: 'k' },
  ],
  ['API_SERVER_KEY_NON_CANONICAL', 'API_SERVER_KEY: top\napi_server: {token: deep}\n', '', { API_SERVER_KEY: 'top' }],
  ['NON_ASCII_CREDENTIAL', '', `${SERVER_KEY}A_KEY=a\u200bｂc\n`, { A_KEY: 'ac' }],
])('%s is found, fixed once and logged without the key', async (code, config, env, fixed) => {
  given(config, env);
  // The mock is shared by all rows, so calls from an earlier row would be counted here.
  keysChanged.mockClear();
  const before = await report();
  // Equal findings keep the time of the first report.
  expect((await report()).ranAt).toBe(before.ranAt);
  const fix = () =>
    local['autofix-config-issue'](code, 'default', before.issues.find((it) => it.code === code)?.context);
  expect(await fix()).toMatchObject({ ok: true });
  // The second run gets the same old context but finds nothing left to write. Its result is not
  // compared, as it differs: a filled key answers ok, a key without bad characters does not.
  await fix();
  expect(readEnv()).toMatchObject(fixed);
  const after = await report();
  // One call for two runs shows that only a run with writes reports changed keys. The time must
  // grow even within the same millisecond.
  expect([after.issues, after.ranAt > before.ranAt, keysChanged.mock.calls]).toEqual([[], true, [['default']]]);
  expect(await everywhere['get-config-fix-log'](10)).toMatchObject([{ issueCode: code, profile: 'default' }]);
  // The 16-character key is logged as `***cdef`, so its beginning must not appear.
  expect(home.read('logs/config-fixes.log')).not.toContain('0123');
});
