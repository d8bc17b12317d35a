/*
 * Checks that `forgetFormerBoxes` gets past a profile it can't open and still cleans the one after
 * it.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { forgetFormerBoxes } from './left-routes.ts';

vi.mock(import('../../engine-files/index.ts'), async (real) => ({
  ...(await real()),
  // The broken profile stands before `work`, so a loop that gave up at the first error would leave
  // the address there.
  listProfileNames: async () => ['default', 'away', 'work'],
}));

const home = useTestHome();

test('an agent whose folder can’t be entered keeps neither the start nor the others', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const left = 'model: {provider: custom:quorvel-box-chat, default: m, base_url: "http://10.0.0.2:18500/v1"}\n';
  home.write('profiles/work/config.yaml', left);
  mkdirSync(home.path('profiles'), { recursive: true });
  // The link points to itself, so following it fails with an error.
  symlinkSync('away', home.path('profiles/away')); // also for root, whom no permission stops
  await forgetFormerBoxes();
  expect(home.read('profiles/work/config.yaml')).not.toContain('10.0.0.2');
});
