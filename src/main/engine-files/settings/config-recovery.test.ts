/*
 * Breaks a `config.yaml` in the one repairable way and in others, then checks the file, its backup
 * and the reported status.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { recoverConfigYaml } from './config-recovery.ts';

const home = useTestHome();
const doubled = (rest: string) => `model_catalog:\n  excluded_providers: "a,b, c"\n    a,b,\n    ${rest}\n  x: 1\n`;

test('the doubled lines go, and the broken file is kept once', () => {
  // The second round breaks the file identically; the backup's name holds a digest of the bytes,
  // so both rounds share one copy.
  for (const _ of [1, 2]) {
    home.write('config.yaml', doubled('c # why'));
    const result = recoverConfigYaml(home.path('config.yaml'));
    expect(home.read('config.yaml')).toBe('model_catalog:\n  excluded_providers: "a,b, c"\n    # why\n  x: 1\n');
    expect(result.status === 'recovered' && readFileSync(result.backupPath, 'utf8')).toBe(doubled('c # why'));
  }
  expect(readdirSync(home.path()).filter((name) => name.includes('.bak-i353-'))).toHaveLength(1);
  expect(recoverConfigYaml(home.path('config.yaml'))).toEqual({ status: 'unchanged' });
});

// `d` would change the value from `a,b, c` to `a,b, d`, `c: 1` is no plain continuation, and the
// last text has no `model_catalog` header.
test.each([doubled('d'), doubled('c: 1'), 'a: [\n'])('any other breakage is left alone: %j', (text) => {
  home.write('config.yaml', text);
  expect(recoverConfigYaml(home.path('config.yaml'))).toEqual({ status: 'refused' });
  expect([home.read('config.yaml'), readdirSync(home.path())]).toEqual([text, ['config.yaml']]);
});
