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
  home.write('quorvel-office/package.json', '{}');
  home.write('active_profile', 'work');
  await setKavrinPort(3001);
  expect(home.read('quorvel-office/.env')).toMatch(/OSTREL_API_KEY=key-of-second\n(.*\n)*OSTREL_MODEL=model-of-second/);
  expect(home.read('.openclaw/kavrin/settings.json')).toContain('key-of-second');
});
