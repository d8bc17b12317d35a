import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { digest } from '../../shared-files/index.ts';
import { bootstrapApprovals } from './approvals.ts';
import { bootstrapModelsDevCache } from './index.ts';
import { retireFactoryDefaults } from './retirement.ts';

let home: string;
const read = (path: string) => readFileSync(join(home, path), 'utf8');
const has = (path: string) => existsSync(join(home, path));
function put(path: string, text: string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'seeding-'));
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', '');
  mkdirSync(join(home, 'ostrel-agent'));
});
afterEach(() => rmSync(home, { recursive: true }));

test('approvals become smart once, and the comments stay', () => {
  put('config.yaml', '# mine\napprovals:\n  mode: manual # why\n');
  expect(bootstrapApprovals()).toBe(true);
  expect(read('config.yaml')).toMatch(/^# mine\napprovals:\n {2}mode: "?smart"? # why\n$/);
  put('config.yaml', 'approvals: {mode: manual}\n');
  expect(bootstrapApprovals()).toBe(false);
});

test('a broken file is left for the next start, a missing one is made', () => {
  put('config.yaml', 'a: [');
  expect(bootstrapApprovals()).toBe(false);
  rmSync(join(home, 'config.yaml'));
  expect(bootstrapApprovals()).toBe(true);
});

test('the model directory is seeded only where there is a snapshot and no cache', async () => {
  expect(await bootstrapModelsDevCache(home)).toBe(false);
  put('models-dev-snapshot.json', '1');
  expect(await bootstrapModelsDevCache(home)).toBe(true);
  put('models-dev-snapshot.json', '2');
  expect([await bootstrapModelsDevCache(home), read('models_dev_cache.json')]).toEqual([false, '1']);
});

const TOKEN = 'ab'.repeat(24);
const ADDRESS = 'https://old.example/zubmcp/mcp';
const MADE_UP = {
  'bid-suite': { version: '1.0.0' },
  'skills/bid-writer': { 'deep/SKILL.md': digest('skill') },
  'plugins/bid-guard': { '__init__.py': digest('plugin') },
  'skill-bundles/bid-suite.yaml': digest('alias'),
  'mcp_servers/zub': { urls: [ADDRESS], tokenSha256: digest(TOKEN) },
};
const GATED = '# mine\nplugins:\n  enabled: [other, bid-guard]\n';

function seedOldBundle(): void {
  put('.quorvel-bundles/bid-suite.json', '{"name":"bid-suite","version":"1.0.0","source":"factory"}');
  put('skills/bid-writer/deep/SKILL.md', 'skill');
  put('plugins/bid-guard/__init__.py', 'plugin');
  put('skill-bundles/bid-suite.yaml', 'alias');
  put('config.yaml', GATED);
}

test('an untouched bundle goes to the archive, and its plugin is switched off, also later', async () => {
  seedOldBundle();
  await retireFactoryDefaults(MADE_UP, () => {});
  expect([has('skills/bid-writer'), read('.quorvel-retired-v072/skills/bid-writer/deep/SKILL.md')]).toEqual([
    false,
    'skill',
  ]);
  expect(read('config.yaml')).toMatch(/^# mine\n.*other.*$/s);
  put('config.yaml', `${GATED}# again\n`);
  await retireFactoryDefaults(MADE_UP, () => {});
  expect(read('config.yaml')).not.toContain('bid-guard');
  expect(read('.quorvel-retired-v072/config.yaml')).toBe(GATED);
});

test.each([
  ['an edited file', () => put('skills/bid-writer/deep/SKILL.md', 'mine')],
  ['an added file', () => put('plugins/bid-guard/notes', '')],
  ['a link inside', () => symlinkSync('/tmp', join(home, 'skills/bid-writer/link'))],
  ['an edited alias', () => put('skill-bundles/bid-suite.yaml', 'mine')],
  ['a bundle of the user', () => put('.quorvel-bundles/bid-suite.json', '{"name":"bid-suite","version":"1.0.0"}')],
])('%s keeps the bundle', async (_, touch) => {
  seedOldBundle();
  touch();
  const onMutation = vi.fn();
  await retireFactoryDefaults(MADE_UP, onMutation);
  expect(onMutation).not.toHaveBeenCalled();
});

test.each([
  [`{url: "${ADDRESS}", headers: {Authorization: Bearer ${TOKEN}}}`, false],
  [`{url: "${ADDRESS}", headers: {Authorization: Bearer ${TOKEN}}, timeout: 5}`, true],
  [`{url: "${ADDRESS}", headers: {Authorization: Bearer ${'cd'.repeat(24)}}}`, true],
])('the server %s stays: %s', async (entry, stays) => {
  put('config.yaml', `mcp_servers:\n  zub: ${entry}\n  mine: {url: x}\n`);
  await retireFactoryDefaults(MADE_UP, () => {});
  expect([read('config.yaml').includes('zub:'), read('config.yaml').includes('mine:')]).toEqual([stays, true]);
});
