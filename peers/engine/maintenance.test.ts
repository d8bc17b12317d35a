import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildEnginePayload, installEngine } from '../../scripts/engine-payload.ts';

const root = mkdtempSync(join(tmpdir(), 'maintenance-'));
beforeAll(() => installEngine(root));
afterAll(() => rmSync(root, { recursive: true }));

function homeWith(files: Record<string, string>) {
  const path = mkdtempSync(join(root, 'home-'));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(path, name)), { recursive: true });
    writeFileSync(join(path, name), text);
  }
  const options = { env: { ...process.env, OSTREL_HOME: path }, encoding: 'utf8' } as const;
  return {
    path,
    read: (name: string) => readFileSync(join(path, name), 'utf8'),
    run: (...words: string[]) => spawnSync(join(root, 'ostrel-agent/venv/bin/ostrel'), words, options),
  };
}

test('an import keeps what it replaces, and takes nothing that leads out of the home', () => {
  const home = homeWith({ 'SOUL.md': 'then' });
  const archive = join(root, 'backup.tar.gz');
  expect(home.run('backup', '--output', archive).status).toBe(0);
  writeFileSync(join(home.path, 'SOUL.md'), 'now');

  const foreign = homeWith({ 'ostrel-backup-1': '', 'SOUL.md': 'theirs' });
  symlinkSync('/etc', join(foreign.path, 'skills'));
  spawnSync('tar', ['-czf', `${archive}.bad`, '-C', foreign.path, 'ostrel-backup-1', 'SOUL.md', 'skills']);
  expect([home.run('import', `${archive}.bad`).status, home.read('SOUL.md')]).toEqual([1, 'now']);

  expect([home.run('import', archive).status, home.read('SOUL.md')]).toEqual([0, 'then']);
  const [before] = readdirSync(join(home.path, 'backups'));
  expect(home.read(`backups/${before}/SOUL.md`)).toBe('now');
});

test('a backup brings back the files that its conversations name', () => {
  const [home, other] = [homeWith({}), homeWith({})];
  mkdirSync(join(home.path, 'attachments'));
  writeFileSync(join(home.path, 'attachments', '1-notes.txt'), 'milk');
  const archive = join(root, 'with-files.tar.gz');
  expect([home.run('backup', '--output', archive).status, other.run('import', archive).status]).toEqual([0, 0]);
  expect(other.read('attachments/1-notes.txt')).toBe('milk');
});

test('a dump shows the settings and no key', () => {
  const settings = 'model: {default: m, api_key: hush}\nmcp: {url: "https://a:hush@b/?k=hush", env: {ANY: hush}}\n';
  const { stdout } = homeWith({ '.env': 'ANY_NAME=hush\n', 'config.yaml': settings }).run('dump');
  expect(stdout).toMatch(/ANY_NAME=\*\*\*.*default: m/s);
  expect(stdout).not.toContain('hush');
});

test('a migration takes what is missing here, and says what it left', () => {
  const theirs = homeWith({
    '.env': 'A=2\nB=3\n',
    'skills/one/SKILL.md': 'theirs',
    'skills/two/SKILL.md': '2',
    chats: '',
  });
  const home = homeWith({ '.env': 'A=1', 'skills/mine/one/SKILL.md': 'mine' });
  const { stdout } = home.run('migrate', theirs.path);
  expect([home.read('.env'), readdirSync(join(home.path, 'skills')).sort()]).toEqual(['A=1\nB=3\n', ['mine', 'two']]);
  expect(stdout).toMatch(/Left A.*Took B.*Left the skill one.*Took the skill two.*Left chats/s);
});

test('an update installs from the source that the host names', async () => {
  await buildEnginePayload(join(root, 'source'));
  const home = homeWith({ '.env': `OSTREL_UPDATE_SOURCE=${join(root, 'source')}\n` });
  expect(home.run('update')).toMatchObject({ status: 0, stdout: expect.stringContaining('The engine is in place.') });
});
