import { chmodSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { getModelConfig, installIdOf, readConfigDocument, readEnv } from '../../engine-files/index.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { openYaml } from '../../shared-files/index.ts';
import { bootstrapDefaultProvider, pinProfile } from './bootstrap.ts';
import { migrateLegacyVisionSeed } from './legacy-vision.ts';
import { pinLocalTtsProvider } from './pins.ts';

vi.mock('../../roots/index.ts', async (original) => ({
  ...(await original()),
  getArtifactCapabilities: () => ({ distribution: 'online' }),
}));

const home = useTestHome();
beforeEach(() => home.write('ostrel-agent/ostrel', ''));

test('a profile gets its keys and pins once, and what the user chose stays', () => {
  home.write('config.yaml', 'base: &base {language: en}\nstt:\n  <<: *base\ncompression: off\n');
  pinProfile();
  expect(readConfigDocument()).toMatchObject({
    stt: { language: 'en', provider: 'local_command' },
    compression: false,
    secret_sources: { bitwarden: { enabled: false }, onepassword: { enabled: false } },
    agent: { max_turns: 150 },
  });
  expect(readEnv()).toMatchObject({ API_SERVER_KEY: expect.stringMatching(/^desk-/), QUORVEL_IDENTITY_URL: /^https/ });
  const files = () => ['config.yaml', '.env'].map(home.read);
  const first = files();
  pinProfile();
  expect([files(), getModelConfig().model]).toEqual([first, '']);
});

test('a read-only .env leaves its owner an installation that the service knows again', () => {
  home.write('.env', 'A=1\n');
  chmodSync(home.path('.env'), 0o444);
  pinProfile();
  const id = installIdOf();
  pinProfile();
  expect([home.read('.env'), installIdOf(), id]).toEqual(['A=1\n', id, expect.stringMatching(/^[\da-f-]{36}$/)]);
});

test.each([
  ['500', 'auto', 150],
  ['"90"', 'auto', 90],
  ['none', 'auto', 150],
  ['500', 'groq', 500],
])('a limit of %s turns with the provider %s becomes %i', (turns, provider, max_turns) => {
  home.write('config.yaml', `model: {provider: ${provider}, default: m}\nagent:\n  max_turns: ${turns}\n`);
  pinProfile();
  expect(readConfigDocument().agent).toEqual({ max_turns });
});

test.each<[string, NodeJS.Platform, string]>([
  ['openai', 'darwin', 'quorvel-local-zh'],
  ['', 'win32', 'quorvel-local-zh'],
  ['piper', 'darwin', 'piper'],
  ['openai', 'linux', 'openai'],
])('speech by %j on %s becomes %s', (provider, platform, pinned) => {
  const config = openYaml(`tts:\n  provider: ${provider}\n`);
  pinLocalTtsProvider(config, platform);
  expect(openYaml(config.text()).get('tts.provider')).toBe(pinned);
});

test('the managed route is written only for a profile without a model or a key of its own', () => {
  home.write('profiles/own/.env', 'DEEPSEEK_API_KEY=k\n');
  home.write('profiles/own/config.yaml', 'a: 1\n');
  home.write('profiles/chosen/config.yaml', 'model: {default: m}\n');
  home.write('profiles/broken/config.yaml', 'a: [\n');
  expect(['own', 'chosen', 'broken', 'gone'].filter((profile) => bootstrapDefaultProvider(profile))).toEqual([]);
  expect(readConfigDocument('own')).not.toHaveProperty('agent');
  expect(bootstrapDefaultProvider()).toBe(true);
  expect(readConfigDocument()).toMatchObject({ model: { provider: 'deepseek', supports_vision: true }, agent: {} });
});

test('the old route for images is undone, also behind a file that can not be read', async () => {
  const seed = (end: string) =>
    `auxiliary:\n  vision: {provider: dashscope, model: qwen3.7-plus, base_url: "https://dashscope.aliyuncs.com/compatible-mode/v1${end}"}\n`;
  home.write('config.yaml', 'a: [\n');
  home.write('profiles/a/config.yaml', seed('/'));
  home.write('profiles/b/config.yaml', seed(''));
  expect(await migrateLegacyVisionSeed()).toBe(1);
  expect(home.read('profiles/a/config.yaml')).toBe(seed('/'));
  expect(readConfigDocument('b').auxiliary).toEqual({ vision: { provider: 'auto', model: '', base_url: '' } });
});
