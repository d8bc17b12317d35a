/*
 * Checks what `setKavrinPort` writes for the office: the `.env` in its folder and the settings
 * file under the user's home. `HOME` is pointed at the test home, so the real settings file is
 * left alone.
 */
import { readdirSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { setKavrinPort } from './settings.ts';

const home = useTestHome();

test('the office has the model and the key of the agent in use', async () => {
  vi.stubEnv('HOME', home.path(''));
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [folder, name] of [
    ['', 'first'],
    ['profiles/work/', 'second'],
  ]) {
    home.write(`${folder}.env`, `API_SERVER_KEY=key-of-${name}\n`);
    home.write(`${folder}config.yaml`, `model: {provider: custom, default: model-of-${name}}\n`);
  }
  // Without the office's folder no `.env` would be written.
  home.write('quorvel-office/package.json', '{}');
  home.write('active_profile', 'work');
  // No agent is passed on from here, so the one in `active_profile` decides.
  await setKavrinPort(3001);
  expect(home.read('quorvel-office/.env')).toMatch(/OSTREL_API_KEY=key-of-second\n(.*\n)*OSTREL_MODEL=model-of-second/);
  expect(home.read('.openclaw/kavrin/settings.json')).toContain('key-of-second');
});

test("the office's own settings stay, and each text that can't be read is kept", async () => {
  vi.stubEnv('HOME', home.path(''));
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = '.openclaw/kavrin';
  // A byte order mark must not make valid settings count as unreadable.
  home.write(`${folder}/settings.json`, '\uFEFF{"theme": "dark"}');
  await setKavrinPort(3001);
  expect(JSON.parse(home.read(`${folder}/settings.json`))).toMatchObject({ theme: 'dark', adapter: 'quorvel' });
  // The trailing commas make both texts invalid JSON. They differ, so the second one set aside
  // must not replace the first.
  for (const text of ['{"theme": "dark",}', '{"theme": "light",}']) {
    home.write(`${folder}/settings.json`, text);
    await setKavrinPort(3001);
  }
  const kept = readdirSync(home.path(folder)).filter((name) => name !== 'settings.json');
  expect(kept.map((name) => home.read(`${folder}/${name}`)).sort()).toEqual([
    '{"theme": "dark",}',
    '{"theme": "light",}',
  ]);
});
