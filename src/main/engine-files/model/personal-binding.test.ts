/*
 * Runs `planPersonalBinding` against configuration files in a temporary home and inspects the plan
 * it returns. Planning leaves `config.yaml` as it is; a test that needs the change on disk
 * publishes it with `publishIfUnchanged`. The cases cover naming a server, choosing the variable
 * for its key, keeping the user's own fields, and the messages for refused input.
 */
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { parseYaml, publishIfUnchanged } from '../../shared-files/index.ts';
import { planPersonalBinding } from './personal-binding.ts';

const home = useTestHome();
/**
 * The provider `custom` expresses no wish for a name. The spaces around the model and the final
 * slash of the address must not reach the row.
 */
const input = { provider: 'custom', baseUrl: 'https://api.deepseek.com/v1/', model: ' chat ', key: 'sk' };

test('a new provider is named after its host, and its key stays out of the file', () => {
  home.write('config.yaml', '# mine\nmodel: x\n');
  const plan = planPersonalBinding(input, null, []);
  expect(plan).toMatchObject({ provider: 'custom:api.deepseek.com', keyEnv: 'QUORVEL_BYOK_DEEPSEEK_API_KEY' });
  expect(plan.content).toMatch(/^# mine\nmodel: x\n/);
  expect(plan.content).not.toContain('sk');
  // Publishing succeeds because the file still matches the `before` image of the plan.
  expect(publishIfUnchanged(plan.configFile, plan.before, plan.content)).toBe(true);
});

test('the same provider again keeps what the user wrote, and loses its clear key to the new one', () => {
  const row = '{name: Mine, base_url: https://api.deepseek.com/v1, model: old, api_key: clear, x: 1, models: [old]}';
  home.write('config.yaml', `custom_providers:\n  - ${row}\n`);
  // Neither plan is published, so the calls with and without a key start from the same row.
  const rows = (key?: string) =>
    parseYaml(planPersonalBinding({ ...input, provider: 'custom:mine', key }, null, []).content).value;
  // The name is reduced to its key form and `chat` joins the list, but `model: old` stays because
  // an existing default wins over the requested model.
  const kept = { name: 'mine', base_url: 'https://api.deepseek.com/v1', model: 'old', x: 1, models: ['old', 'chat'] };
  // `toEqual` also proves that `api_key` is gone; without a new key, the next check expects the
  // clear one to be carried over.
  expect(rows('sk')).toEqual({ custom_providers: [{ ...kept, key_env: 'QUORVEL_BYOK_DEEPSEEK_API_KEY' }] });
  expect(rows()).toMatchObject({ custom_providers: [{ ...kept, api_key: 'clear' }] });
});

test('a server whose row names a vendor’s key keeps it until it gets a key of its own', () => {
  const [name, baseUrl] = ['api.anthropic.xyz', 'https://api.anthropic.xyz/v1'];
  const row = `{name: ${name}, base_url: "${baseUrl}", model: m, key_env: ANTHROPIC_API_KEY}`;
  home.write('config.yaml', `custom_providers:\n  - ${row}\n`);
  home.write('.env', 'ANTHROPIC_API_KEY=k\n');
  // With no key given, the row's own variable is kept because `.env` fills it; a given key goes to
  // a variable derived from the server's name.
  const keyOf = (key?: string) =>
    planPersonalBinding({ provider: `custom:${name}`, baseUrl, model: 'm', key }, null, []).keyEnv;
  expect([keyOf(), keyOf('sk')]).toEqual(['ANTHROPIC_API_KEY', 'CUSTOM_PROVIDER_API_ANTHROPIC_XYZ_KEY']);
});

test('while nobody can tell what the user’s vault holds, a server keeps the variable that is filled from there', () => {
  const baseUrl = 'https://llm.acme.invalid/v1';
  const row = `{name: acme, base_url: "${baseUrl}", model: m, key_env: VAULT_KEY}`;
  home.write('config.yaml', `secrets: {command: [vault]}\ncustom_providers:\n  - ${row}\n`);
  const plan = planPersonalBinding({ provider: 'custom:acme', baseUrl, model: 'n' }, null, []);
  // A variable judged to be surely empty would be dropped here for one chosen anew. Since it is
  // kept, and the server neither moves nor carries the no-key mark, `ownKeyOnly` is false.
  expect(plan).toMatchObject({ keyEnv: 'VAULT_KEY', ownKeyOnly: false });
});

test('servers on one host are told apart by their port, and each finds its name again', () => {
  // Each plan is published before the next, since a later server has to see the names already
  // taken.
  const bind = (baseUrl: string) => {
    const plan = planPersonalBinding({ ...input, baseUrl }, null, []);
    publishIfUnchanged(plan.configFile, plan.before, plan.content);
    return `${plan.provider} ${plan.keyEnv}`;
  };
  // The first server gets the bare host, the second adds its port, and another path on that port
  // adds a counter. The fourth address differs from the second only by a slash and so finds that
  // row again.
  expect(['11434/v1', '8000/v1', '8000/api', '8000/v1/'].map((rest) => bind(`http://localhost:${rest}`))).toEqual([
    'custom:localhost CUSTOM_PROVIDER_LOCALHOST_KEY',
    'custom:localhost-8000 CUSTOM_PROVIDER_LOCALHOST_8000_KEY',
    'custom:localhost-8000-2 CUSTOM_PROVIDER_LOCALHOST_8000_2_KEY',
    'custom:localhost-8000 CUSTOM_PROVIDER_LOCALHOST_8000_KEY',
  ]);
});

test.each([
  ['no model', {}, { model: ' ' }, '请填写模型和有效的 HTTP 接口地址。'],
  ['a password in the address', {}, { baseUrl: 'https://a:b@c.example' }, '请填写模型和有效的 HTTP 接口地址。'],
  ['accounts that are no list', { custom_providers: {} }, {}, 'custom_providers 需要使用列表格式。'],
  ['a name without letters', {}, { provider: 'custom:' }, '请填写提供商名称。'],
  [
    'a name of another account',
    { providers: { x: { name: 'Mine' } } },
    { provider: 'mine' },
    '提供商名称已被其他账号占用，请选择对应的自配账号。',
  ],
  ["a box's name", {}, { provider: 'box' }, '提供商名称已被其他账号占用，请选择对应的自配账号。'],
])('refused: %s', (_, config, change, message) => {
  // JSON is valid YAML, so each case can be written as an object.
  home.write('config.yaml', JSON.stringify(config));
  expect(() => planPersonalBinding({ ...input, ...change }, null, ['box'])).toThrow(message);
});

test('a damaged file is refused, and none of its lines is quoted', () => {
  home.write('config.yaml', 'api_key: hush\nmodel: [');
  // The anchors on both ends matter: the message may hold the path and line number, but not `hush`
  // or other file content.
  expect(() => planPersonalBinding(input, null, [])).toThrow(
    /^配置 YAML 无法解析，原件已保留（.*config.yaml 第 \d+ 行）$/,
  );
});
