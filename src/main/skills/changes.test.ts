import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { servePlaza } from '../../../scripts/plaza.fixture.ts';
import type { PlazaEntry } from '../../shared/skills/records.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { uninstallBundle, uninstallCatalogSkill } from './changing/uninstall.ts';
import {
  importLocalSkill,
  installBundle,
  listInstalledBundles,
  listInstalledSkills,
  skillTarget,
  undoInterruptedSkillChanges,
} from './index.ts';
import { installFromPlaza, plazaCatalog } from './plaza/plaza.ts';
import { getBundleDetail } from './reading/bundle-detail.ts';
import { listSkillCatalog } from './reading/catalog.ts';
import { getSkillContent } from './reading/installed.ts';
import { bundleFiles, skillState, skillText, writeArchive } from './skills.fixture.ts';
import { currentSkillEnvironment } from './target.ts';

/** After so many more steps on the disk the process is dead: nothing that it still tries has an effect. */
const life = vi.hoisted(() => ({ steps: Infinity, locked: '' }));
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const mortal =
    <Args extends unknown[]>(step: (...args: Args) => Promise<void>) =>
    (...args: Args) =>
      life.steps-- > 0 ? step(...args) : Promise.reject(new Error('killed'));
  async function rm(path: string, options: object): Promise<void> {
    if (life.locked && existsSync(join(path, life.locked))) throw new Error('EACCES');
    await fs.rm(path, options);
  }
  return { ...fs, rename: mortal(fs.rename), rm: mortal(rm), rmdir: mortal(fs.rmdir) };
});

const CONFIG = '# mine\nplugins:\n  enabled:\n    - own # stays\n  disabled: []\n';
const home = useTestHome();
const state = () => skillState(home.path());
const archive = (files: Record<string, string>) =>
  writeArchive(join(mkdtempSync(home.path('given-')), 'given.tar.gz'), files);
const install = async (...bundle: Parameters<typeof bundleFiles>) =>
  installBundle(await archive(bundleFiles(...bundle)), 'user', skillTarget(), bundle[3]);
const names = async () => (await listInstalledSkills()).map(({ category, name }) => `${category}/${name}`);
const kinds = async () =>
  Object.fromEntries((await listSkillCatalog(skillTarget())).map((it) => [it.name, it.sourceKind]));

beforeEach(() => {
  mkdirSync(enginePaths.OSTREL_REPO, { recursive: true });
  home.write('config.yaml', CONFIG);
});
afterEach(() => {
  Object.assign(life, { steps: Infinity, locked: '' });
});

test('a page has the skills of the profile that it names, whichever is the active one, until that is deleted', () => {
  home.write('active_profile', 'research\n');
  home.write('profiles/research/config.yaml', CONFIG);
  const environment = (named?: string) => currentSkillEnvironment(named).home;
  expect(environment()).toBe(join(enginePaths.PROFILES_DIR, 'research'));
  expect(environment('default')).toBe(home.path());
  expect(() => environment('gone')).toThrow('skill-environment-changed');
});

describe('a bundle', () => {
  test('is installed, upgraded and removed; what the user put beside it stays', async () => {
    expect(await install('kit', '1.0.0', ['constructor', 'group/one', 'group/two'], ['old'])).toEqual({
      success: true,
      needsRestart: true,
    });
    home.write('skills/group/mine/SKILL.md', skillText('mine'));
    home.write('skill-bundles/kit.yaml', 'mine');
    expect((await getBundleDetail('kit', skillTarget()))?.skills.map(({ slug }) => slug)).toEqual([
      'constructor',
      'group/one',
      'group/two',
    ]);

    await install('kit', '1.1.0', ['fresh', 'group/one'], ['new']);
    expect(await names()).toEqual(['group/mine', 'group/one', 'kit/fresh']);
    expect(home.read('config.yaml')).toBe(CONFIG.replace('  disabled', '    - "new"\n  disabled'));
    expect(await install('kit', '1.1.0', ['fresh', 'group/one'], ['new'])).toEqual({
      success: true,
      needsRestart: false,
    });
    expect(await uninstallCatalogSkill('fresh', skillTarget())).toMatchObject({ error: 'uninstall-in-bundle' });
    expect(await uninstallCatalogSkill('mine', skillTarget())).toMatchObject({ error: 'uninstall-not-owned' });

    expect(await uninstallBundle('kit', skillTarget())).toEqual({ success: true, needsRestart: true });
    const files = Object.entries(state()).filter(([, content]) => content !== '/');
    expect(files.map(([path]) => path)).toEqual([
      'config.yaml',
      'skill-bundles/kit.yaml',
      'skills/group/mine/SKILL.md',
    ]);
    expect(home.read('config.yaml')).toBe(CONFIG);
    expect(existsSync(home.path('skills/kit'))).toBe(false);
  });

  test.each([
    ['skills/group/mine/SKILL.md', 'group'],
    ['skills/kit/mine/SKILL.md', 'kit'],
    ['skills/elsewhere/one/SKILL.md', 'one'],
    ['plugins/tool/__init__.py', 'tool'],
  ])('is refused over %s, and names what is in its way', async (file, name) => {
    home.write(file, 'Mine');
    const before = state();
    expect(await install('kit', '1.0.0', ['leaf', 'group/one'], ['tool'])).toMatchObject({
      error: 'bundle-name-conflict',
      values: { name },
    });
    expect(state()).toEqual(before);
  });

  test('is not installed while config.yaml can’t take its plugin', async () => {
    home.write('config.yaml', 'plugins: [broken');
    const before = state();
    expect(await install('kit', '1.0.0', ['leaf'], ['tool'])).toMatchObject({ success: false, error: 'system' });
    expect(state()).toEqual(before);
  });

  test('brings its plugins only after the user has agreed to each; the factory’s own needs no question', async () => {
    const before = state();
    const given = await archive(bundleFiles('kit', '1.0.0', ['leaf'], ['tool', 'more']));
    for (const ask of [
      () => installBundle(given, 'user', skillTarget(), ['tool']),
      () => importLocalSkill(given, skillTarget()),
    ])
      expect(await ask()).toMatchObject({ error: 'plugins-unconfirmed', plugins: ['tool', 'more'] });
    expect(state()).toEqual(before);
    expect(await importLocalSkill(given, skillTarget(), ['tool', 'more'])).toMatchObject({ success: true });
    const own = await archive(bundleFiles('ours', '1.0.0', ['other'], ['factory-tool']));
    expect(await installBundle(own, 'factory')).toMatchObject({ success: true });
  });

  test('that is upgraded leaves what was gathered in its folders since, and brings its own files anew', async () => {
    await install('kit', '1.0.0', ['leaf', 'group/one'], ['tool']);
    const gathered = ['skills/kit/leaf/company/prices.md', 'skills/group/one/notes.md', 'plugins/tool/data.db'];
    for (const file of gathered) home.write(file, 'Mine');
    home.write('skills/kit/leaf/SKILL.md', skillText('leaf', '1.0.1'));
    expect(await install('kit', '1.1.0', ['leaf', 'group/one'], ['tool'])).toMatchObject({ success: true });
    expect(gathered.map(home.read)).toEqual(['Mine', 'Mine', 'Mine']);
    expect(home.read('skills/kit/leaf/SKILL.md')).toBe(skillText('leaf', '1.1.0'));
  });

  test.skipIf(process.platform === 'win32')(
    'that is upgraded loses what its maker has taken back, and stumbles over nothing that can’t be copied',
    async () => {
      const bundle = (version: string, more: Record<string, string>) =>
        archive({ ...bundleFiles('kit', version, ['leaf'], ['tool']), ...more });
      const old = { 'plugins/tool/net/__init__.py': 'old', 'skills/leaf/inner/SKILL.md': 'old' };
      await installBundle(await bundle('1.0.0', old), 'factory');
      home.write('plugins/tool/net/cache/a', 'Mine');
      execFileSync('mkfifo', [home.path('plugins/tool/net/cache/pipe')]);
      expect(await installBundle(await bundle('1.1.0', {}), 'factory')).toMatchObject({ success: true });
      expect(Object.entries(state()).filter(([, text]) => text === 'old')).toEqual([]);
      expect(home.read('plugins/tool/net/cache/a')).toBe('Mine');
    },
  );

  test('that leaves files of the administrator’s, as from a container, keeps no later change out', async () => {
    await install('kit', '1.0.0', ['leaf']);
    home.write('skills/kit/leaf/output/result', 'x');
    life.locked = 'replaced-0/output/result';
    expect(await uninstallBundle('kit', skillTarget())).toMatchObject({ success: true });
    expect(await install('kit', '1.0.0', ['leaf'])).toMatchObject({ success: true });
    life.locked = '';
    await undoInterruptedSkillChanges();
    await expect.poll(() => readdirSync(home.path()).filter((name) => name.startsWith('.quorvel-skill'))).toEqual([]);
  });

  test('of the factory never replaces the user’s', async () => {
    await install('kit', '1.0.0', ['leaf']);
    expect(await installBundle(await archive(bundleFiles('kit', '2.0.0', ['leaf'])), 'factory')).toMatchObject({
      success: false,
    });
  });

  test('of an older version spares what another lists, and refuses to guess', async () => {
    await install('kit', '1.0.0', ['leaf'], ['tool']);
    const marker = (name: string, skills: string[]) =>
      JSON.stringify({ name, version: '1.0.0', skills, plugins: ['tool'], source: 'user' });
    home.write('.quorvel-bundles/old.json', marker('old', ['gone']));
    home.write('.quorvel-bundles/vague.json', marker('vague', ['top']));
    home.write('skills/top/SKILL.md', 'Mine');
    expect(await uninstallBundle('old', skillTarget())).toEqual({ success: true, needsRestart: false });
    expect(await uninstallBundle('vague', skillTarget())).toMatchObject({ error: 'marker-place-unknown' });
    expect(existsSync(home.path('plugins/tool/__init__.py'))).toBe(true);
  });

  test('has every problem told, level by level', async () => {
    const files = {
      ...bundleFiles('Kit', '1.0', ['Foo', 'group/a'], ['tool']),
      'notes.txt': '',
      'README.md': '',
      'skills/extra/SKILL.md': '',
      'skills/Foo/SKILL.md': skillText('foo').replaceAll('\n', '\r\n'),
      'skills/group/a/SKILL.md': `---\nname: ${'a'.repeat(65)}\n---\n`,
      'plugins/tool/plugin.yaml': 'kind: tool',
      'plugins/tool/__init__.py': '',
    };
    const result = await installBundle(await archive(files));
    expect(!result.success && result.problems?.map((problem) => Object.values(problem).join(' '))).toEqual([
      'stray-entry notes.txt',
      'bad-name',
      'bad-version',
      'undeclared-skill extra',
      'bad-skill-slug Foo',
      'bad-front-matter Foo',
      'bad-skill-name group/a',
      'no-description group/a',
      'bad-plugin-kind tool tool',
      'no-register tool',
    ]);
  });

  test.each<[string, () => Promise<unknown>]>([
    ['an upgrade', () => install('kit', '2.0.0', ['leaf', 'fresh', 'other/one'], ['new', 'kept'])],
    ['a removal', () => uninstallBundle('kit', skillTarget())],
  ])('is all old or all new after a kill at any step of %s, and of the way back', async (_, change) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await install('kit', '1.0.0', ['leaf', 'group/one'], ['old', 'kept']);
    const before = state();
    let steps = 0;
    for (; ; steps++) {
      life.steps = steps;
      await change();
      for (const stepsBack of [1, 2, 3, 5, Infinity]) {
        life.steps = stepsBack;
        await undoInterruptedSkillChanges();
      }
      if (state()['.quorvel-bundles/kit.json'] !== before['.quorvel-bundles/kit.json']) break;
      expect(state()).toEqual(before);
    }
    expect(steps).toBeGreaterThan(6);
    expect(JSON.stringify(state())).not.toMatch(/1\.0\.0|old|skill-change/);
  });
});

test('a damaged marker is left out of the list, and named by whoever needs them all', async () => {
  await install('kit', '1.0.0', ['leaf']);
  home.write('.quorvel-bundles/broken.json', '{');
  expect(await listInstalledBundles(skillTarget())).toHaveLength(1);
  await expect(listSkillCatalog(skillTarget())).rejects.toThrow(
    `marker-damaged: ${home.path('.quorvel-bundles/broken.json')}`,
  );
});

test('a shipped skill is built in only while it is unchanged', async () => {
  home.write('skills/.bundled_manifest', 'same:1\nedited:2\n');
  for (const name of ['same', 'edited'])
    for (const root of ['', 'ostrel-agent/']) home.write(`${root}skills/a/${name}/SKILL.md`, skillText(name));
  home.write('skills/a/edited/more.md', '');
  home.write('skills/a/own/SKILL.md', 'Mine');
  expect(await kinds()).toEqual({ same: 'builtin', edited: 'bundle', own: 'local' });
});

test('a skill’s text is read only inside a skills folder', async () => {
  home.write('skills/a/inside/SKILL.md', 'Text');
  home.write('secret/SKILL.md', 'Secret');
  symlinkSync(home.path('secret'), home.path('skills/a/link'));
  const texts = ['skills/a/inside', 'skills/a/link', 'secret'].map((path) => getSkillContent(home.path(path)));
  expect(await Promise.all(texts)).toEqual(['Text', '', '']);
});

describe('an import', () => {
  const from = (path: string) => importLocalSkill(home.path(path), skillTarget());

  test.each([
    ['in/wrapped/SKILL.md', 'No front matter', 'in', { name: 'wrapped' }],
    ['in/skill.md', skillText('single').replaceAll('\n', '\r\n'), 'in/skill.md', { name: 'single' }],
    ['in/SKILL.md', 'No front matter', 'in/SKILL.md', { error: 'import-unnamed' }],
    ['in/SKILL.md', skillText('../out'), 'in', { error: 'import-name-invalid' }],
    ['in/SKILL.md', '---\nname: [\n---\n', 'in', { error: 'import-front-matter' }],
    ['in/notes.md', '', 'in', { error: 'import-not-skill' }],
  ])('of %s holding %j', async (file, text, path, result) => {
    home.write(file, text);
    expect(await from(path)).toMatchObject(result);
  });

  test.each<[string, Buffer, object]>([
    ['GBK', Buffer.from('b0d1c1e3c9a2b5c4bcc7c2bcd5fbc0edb3c9d6dcb1a8', 'hex'), { name: 'zhoubao' }],
    ['damaged UTF-8', Buffer.from('把零散的记录整理成周报').subarray(0, -1), { error: 'import-encoding' }],
    ['Windows-1252', Buffer.from('Résumé', 'latin1'), { error: 'import-encoding' }],
    ['Portuguese', Buffer.from('informação, opções', 'latin1'), { error: 'import-encoding' }],
  ])('of a text in %s is one that the engine reads, or refused', async (_, description, result) => {
    const text = Buffer.concat([Buffer.from('---\nname: zhoubao\ndescription: '), description, Buffer.from('\n---\n')]);
    for (const file of ['in/SKILL.md', 'in/more/notes.md']) home.write(file, text);
    expect(await from('in')).toMatchObject(result);
    if ('error' in result) return;
    for (const file of ['SKILL.md', 'more/notes.md'])
      expect(home.read(`skills/imported/zhoubao/${file}`)).toContain('把零散的记录整理成周报');
  });

  test('of a text in UTF-16, or with a mark in front, is found under its name', async () => {
    home.write('wide/SKILL.md', Buffer.from(`\uFEFF${skillText('wide')}`, 'utf16le'));
    home.write('marked/SKILL.md', `\uFEFF${skillText('marked')}`);
    for (const name of ['wide', 'marked']) {
      expect(await from(name)).toMatchObject({ name });
      expect(home.read(`skills/imported/${name}/SKILL.md`)).toBe(skillText(name));
    }
  });

  test('refuses a link inside', async () => {
    home.write('in/SKILL.md', skillText('linked'));
    symlinkSync('/etc', home.path('in/link'));
    expect(await from('in')).toMatchObject({ error: 'import-link' });
  });

  test('of a folder with the skill in it takes nothing of what lies beside that', async () => {
    home.write('in/minutes/SKILL.md', '# Minutes');
    symlinkSync(home.path(), home.path('in/everything'));
    expect(await from('in')).toMatchObject({ success: true, name: 'minutes' });
    expect(home.read('skills/imported/minutes/SKILL.md')).toBe('# Minutes');
  });

  test('of one skill twice at once succeeds once', async () => {
    const file = await archive({ 'SKILL.md': 'Named after its archive' });
    const results = await Promise.all([1, 2].map(() => importLocalSkill(file, skillTarget())));
    expect(results).toMatchObject([
      { name: 'given' },
      { error: 'skill-name-conflict', values: { source: 'imported' } },
    ]);
    expect(await uninstallCatalogSkill('given', skillTarget())).toMatchObject({ success: true });
  });

  test('that is listed under its heading can be removed', async () => {
    await importLocalSkill(await archive({ 'SKILL.md': '# A Fine Skill' }), skillTarget());
    expect(await uninstallCatalogSkill('A Fine Skill', skillTarget())).toMatchObject({ success: true });
    expect(await listInstalledBundles(skillTarget())).toEqual([]);
  });

  test('whose folder was deleted by hand can be made again', async () => {
    const file = await archive({ 'SKILL.md': skillText('again') });
    await importLocalSkill(file, skillTarget());
    rmSync(home.path('skills/imported/again'), { recursive: true });
    expect(await importLocalSkill(file, skillTarget())).toMatchObject({ success: true });
  });

  test('of a huge text reads only its beginning', async () => {
    home.write('huge/SKILL.md', `---\nname: other\nlist:\n${'- a\n'.repeat(1e6)}---\n`);
    expect(await from('huge')).toMatchObject({ name: 'huge' });
    expect((await getSkillContent(home.path('skills/imported/huge'))).length).toBeLessThan(1e6);
  });

  test('of a bundle installs it, but never upgrades', async () => {
    const file = await archive(bundleFiles('kit', '1.0.0', ['leaf']));
    expect(await importLocalSkill(file, skillTarget())).toMatchObject({ name: 'kit' });
    expect(await importLocalSkill(file, skillTarget())).toMatchObject({
      error: 'bundle-name-conflict',
      values: { name: 'kit' },
    });
  });
});

test('the marketplace installs and updates only what it can prove', async () => {
  for (const name of ['poem', 'taken']) home.write(`shelf/${name}/SKILL.md`, skillText(name));
  home.write('shelf/poem/old/SKILL.md', 'Taken back');
  home.write('skills/own/taken/SKILL.md', 'Mine');
  const { server, base } = await servePlaza(home.path('shelf'));
  onTestFinished(() => void server.close());
  const bases = [base.replace('second', 'first'), base];
  const listed = async () =>
    (await plazaCatalog(skillTarget(), bases)).items as PlazaEntry[] as [PlazaEntry, PlazaEntry];
  const get = (entry: PlazaEntry) => installFromPlaza(entry, skillTarget(), bases);

  const [poem, taken] = await listed();
  expect(taken).toMatchObject({ installed: false, installBlocked: true });
  const before = state();
  for (const [entry, error] of [
    [taken, 'plaza-blocked'],
    [{ ...poem, sha256: undefined }, 'plaza-no-digest'],
    [{ ...poem, url: 'http://127.0.0.1:1/poem.tar.gz' }, 'plaza-untrusted'],
    [{ ...poem, url: `${base}/gone` }, 'plaza-status'],
    [{ ...poem, url: taken.url }, 'plaza-digest-differs'],
    [{ ...taken, name: 'poem' }, 'plaza-other-bundle'],
  ] as const)
    expect(await get(entry)).toMatchObject({ error });
  expect(state()).toEqual(before);

  await get(poem);
  home.write('skills/poem/poem/drafts/first.md', 'Mine');
  home.write('skills/poem/poem/SKILL.md', `${skillText('poem')}In rhymes.`);
  home.write('shelf/poem/SKILL.md', skillText('poem', '1.10.0'));
  for (const [name, mine, theirs] of [
    ['notes.md', 'Mine', 'New'],
    ['same.md', 'Same', 'Same'],
  ] as const) {
    home.write(`skills/poem/poem/${name}`, mine);
    home.write(`shelf/poem/${name}`, theirs);
  }
  rmSync(home.path('shelf/poem/old'), { recursive: true });
  const [update] = await listed();
  expect(update).toMatchObject({ installedVersion: '1.0.0', updateAvailable: true });
  await get(update);
  expect(home.read('skills/poem/poem/SKILL.md')).toContain('1.10.0');
  expect(home.read('skills/poem/poem/drafts/first.md')).toBe('Mine');
  const kept = readdirSync(home.path('skills/poem/poem')).filter((name) => name.includes('.before-'));
  expect(kept.sort().map((name) => home.read(`skills/poem/poem/${name}`))).toEqual([
    expect.stringContaining('In rhymes.'),
    'Mine',
  ]);
  expect(home.read('skills/poem/poem/notes.md')).toBe('New');
  expect(existsSync(home.path('skills/poem/poem/old/SKILL.md'))).toBe(false);
  rmSync(home.path('skills/poem/poem'), { recursive: true });
  expect(await get(update)).toMatchObject({ success: true });
  expect(await kinds()).toEqual({ poem: 'plaza', taken: 'local' });
  expect(await plazaCatalog(skillTarget(), bases.slice(0, 1))).toEqual({ items: [], error: 'plaza-unreachable' });
});
