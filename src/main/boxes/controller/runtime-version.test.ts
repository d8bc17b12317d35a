/*
 * Checks that the version ignores layout, key order and settings no box touches, yet follows the
 * value of a secret that the binding lists.
 */
import { expect, test } from 'vitest';
import { emptyBinding } from '../../box-manifest/manifest.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { boxRuntimeVersion } from './runtime-version.ts';

const home = useTestHome();

test("only what a box configures changes an engine's version", () => {
  const version = () => boxRuntimeVersion(home.path(), home.path());
  const secrets = [{ variable: 'BOX_TOKEN' }];
  home.write('intranet-managed.json', JSON.stringify({ ...emptyBinding(), secrets }));
  home.write('.env', 'BOX_TOKEN=1\n');
  home.write('config.yaml', 'model: {a: 1, b: 2}\n');
  const before = version();
  home.write('config.yaml', '# c\nother: 1\nmodel:\n  b: 2\n  a: 1\n');
  // X isn't among the listed secrets, so adding it must leave the version as it was.
  home.write('.env', 'X=1\nBOX_TOKEN=1\n');
  expect(version()).toBe(before);
  home.write('.env', 'BOX_TOKEN=2\n');
  expect(version()).not.toBe(before);
});
