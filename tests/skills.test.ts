/*
 * Takes skills and bundles through the window and checks after each step what lies in the user's
 * home. beforeAll prepares a home with an engine and a config, and serves a copy of the
 * marketplace's shelf that the tests may change. The tests share that home and run in order: what
 * one leaves installed is part of the state that the next compares. `start` is called again after
 * the application was killed, so `app` and `page` are variables which the helpers read at each
 * call.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, watch, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PORT, writeFirstConfig } from '../peers/model/checkout.ts';
import { practiceModel } from '../peers/model/server.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { packedFiles, packTar, packZip } from '../scripts/pack.ts';
import { servePlaza } from '../scripts/plaza.fixture.ts';
import { PLAZA_SKILLS } from '../scripts/plaza-shelf.ts';
import { bundleFiles, skillState, skillText, writeArchive } from '../src/main/skills/skills.fixture.ts';
import { type Application, createUser, freePort } from './application.ts';
import { choosePath } from './chooser.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let plaza: Awaited<ReturnType<typeof servePlaza>>;
let app: Application;
let page: Page;

const inHome = (...names: string[]) => join(user.home, ...names);
/**
 * Files handed to the application lie beside the home, not in it, so they don't show up in what is
 * checked there.
 */
const given = (...names: string[]) => join(dirname(user.home), 'given', ...names);
const read = (path: string) => readFileSync(path, 'utf8');

function write(path: string, content: string | Buffer): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

async function start() {
  app = await user.start({ QUORVEL_PLAZA_BASE: plaza.base });
  page = app.page;
}

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  write(inHome('desktop.json'), '{"locale": "en"}');
  const port = await freePort();
  practiceModel.listen(port, '127.0.0.1');
  // The config points to the fixed PORT; this moves it to the free port on which the model listens
  // now. The comment on top is looked for again at the end of the last test, to see that rewriting
  // the config keeps it.
  write(inHome('config.yaml'), `# Written by hand\n${read(inHome('config.yaml')).replace(`:${PORT}`, `:${port}`)}`);
  // A copy, because the first test raises the version of a skill on this shelf.
  await cp(PLAZA_SKILLS, given('shelf'), { recursive: true });
  plaza = await servePlaza(given('shelf'));
  await start();
});
afterAll(async () => {
  plaza.server.close();
  practiceModel.close();
  await user.remove();
});

const press = (name: string, within: Page | Locator = page) =>
  within.getByRole('button', { name, exact: true }).click();
const sees = (text: string) => page.getByText(text).filter({ visible: true }).first().waitFor();
/**
 * Rows are looked up within their section, since the same skill can be named under "Installed" and
 * under "Quorvel curated".
 */
const row = (section: string, text: string) =>
  page.getByRole('region', { name: section }).getByRole('listitem').filter({ hasText: text });

async function open(tab: 'Skills' | 'Bundles') {
  await press('Work scenarios', page.getByRole('navigation'));
  await page.getByRole('tab', { name: tab, exact: true }).click();
}

/** As from the file manager, so that the file has a path. */
async function drop(path: string) {
  // Leaves out a zone that shows a spinner, so a drop waits until the import before it is through.
  const zone = page.locator('.drop:visible').filter({ hasNot: page.locator('.spinner') });
  const { x, y } = (await zone.boundingBox()) as { x: number; y: number };
  const browser = await page.context().newCDPSession(page);
  // The mask 1 allows copying. The three events below go to a point just inside the upper left
  // corner of the zone, in the order in which a real drag sends them.
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await browser.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 10, data });
  await browser.detach();
}

async function pick(button: string, path: string) {
  await choosePath(page, () => page.getByRole('button', { name: button }).click(), path);
}

test('a skill comes from the marketplace, is called in a chat, updated and removed', async () => {
  // Nobody clicked anything yet: the application puts this in place by itself after the start, so
  // the test has to wait for it.
  await expect.poll(() => existsSync(inHome('.quorvel-bundles/write-skill.json'))).toBe(true);
  await open('Skills');
  await row('Installed', 'write-skill').getByText('Built-in').waitFor();
  await press('Install', row('Quorvel curated', 'Meeting minutes'));
  // After the installation the keyboard focus must be on a row or the heading of this section, not
  // lost.
  await page.getByRole('region', { name: 'Quorvel curated' }).locator('.row:focus, h2:focus').waitFor();
  await press('Use in chat');
  await page.locator('textarea:visible').fill('/meeting-m');
  await page.getByRole('option', { name: /meeting-minutes/ }).waitFor();
  await page.locator('textarea:visible').fill('/meeting-minutes Ann sends the offer');
  await page.keyboard.press('Enter');
  await page.locator('.transcript .prose').first().waitFor();
  expect(read(inHome('skills/.usage.json'))).toContain('meeting-minutes');

  const offered = given('shelf/meeting-minutes/SKILL.md');
  // The plaza serves this folder, so the new version number is what makes the skill installed as
  // 1.0.0 offer an update.
  write(offered, read(offered).replace('1.0.0', '1.1.0'));
  await open('Skills');
  await row('Installed', 'plain-words').getByText('Built-in').waitFor();
  await press('Update', row('Installed', 'Meeting minutes'));
  await row('Installed', 'Meeting minutes').getByText('v1.1.0').waitFor();
  await press('More actions for meeting-minutes');
  await page.getByRole('menuitem', { name: 'View description' }).click();
  await sees('never guess one');
  await page.keyboard.press('Escape');
  await press('More actions for meeting-minutes');
  await page.getByRole('menuitem', { name: 'Uninstall' }).click();
  await press('Uninstall', page.getByRole('alertdialog'));
  await row('Quorvel curated', 'Meeting minutes').waitFor();
  expect(existsSync(inHome('skills/meeting-minutes'))).toBe(false);
});

test('a zip, a folder and a single file are imported; hostile archives change nothing', async () => {
  await press('Import skill');
  // "constructor" is also a property that plain JavaScript objects inherit, so a lookup by name in
  // such an object would find something before the skill is there.
  await pick(
    'Choose file',
    write(given('zipped.zip'), packZip(packedFiles({ 'constructor/SKILL.md': skillText('constructor') }))),
  );
  await row('Installed', 'constructor').waitFor();
  await drop(dirname(write(given('dropped/SKILL.md'), skillText('dropped'))));
  await row('Installed', 'dropped').waitFor();
  await pick('Choose file', write(given('SKILL.md'), skillText('single')));
  await row('Installed', 'single').waitFor();

  // Taken once, after the three good imports; the state after all the bad archives is compared
  // with it.
  const before = skillState(user.home);
  const skill = { name: 'SKILL.md', content: skillText('hostile') };
  // A header that promises 10 GB.
  const bomb = (await packTar([{ name: 'zeros', content: Buffer.alloc(1024) }])).subarray(0, 512);
  // The size field of a tar header starts at byte 124 and has 12 bytes. 10e9 is 112402762000 in
  // octal, which fills it exactly.
  bomb.write((10e9).toString(8), 124);
  // The changed size needs a new checksum, or the archive would be refused as damaged before its
  // size matters. The sum is taken with the eight bytes of its own field as spaces, so the fill
  // has to come before the reduce. Six octal digits and a NUL are then written, and the eighth
  // byte stays a space.
  bomb.fill(' ', 148, 156).write(
    `${bomb
      .reduce((sum, byte) => sum + byte)
      .toString(8)
      .padStart(6, '0')}\0`,
    148,
  );
  // Ten times the number of files that the expected message names.
  const many = Array.from({ length: 100_000 }, (_, index) => ({ name: `f${index}` }));
  for (const [name, content, words] of [
    ['link.zip', packZip([skill, { name: 'passwords', type: 'symlink', content: '/etc/passwd' }]), '(passwords)'],
    ['up.tar', await packTar([skill, { name: '../../config.yaml' }]), '(../../config.yaml)'],
    ['bomb.tgz', gzipSync(Buffer.concat([bomb, Buffer.alloc(10 << 20)])), 'too large to unpack'],
    ['many.tar', await packTar(many), 'more than 10,000 files'],
    ['cut.zip', packZip([skill]).subarray(0, 80), 'is damaged'],
    ['again.zip', readFileSync(given('zipped.zip')), 'already a skill called “constructor” (source: imported)'],
  ] as const) {
    // Each archive is told apart by its own words, so a refusal for the wrong reason fails the
    // test. "cut.zip" lacks the directory that a zip has at its end, and "again.zip" is the good
    // archive from above, refused because its skill is installed already.
    await drop(write(given(name), content));
    await sees(words);
  }
  expect(skillState(user.home)).toEqual(before);
});

test('a bundle is installed, opened, refused over the user’s own, upgraded through a kill, and removed', async () => {
  // Each version becomes an archive of its own, with the lists of skills and plugins that it
  // brings.
  const kit = (version: string, skills: string[], plugins: string[]) =>
    writeArchive(given(`kit-${version}.tar.gz`), bundleFiles('kit', version, skills, plugins));
  await open('Bundles');
  await sees('Bundled with app');
  await pick('click to choose a file', await kit('1.0.0', ['one', 'two'], ['old']));
  // The question must name the plugin, and after "Cancel" not even the folder for plugins may
  // exist. The same version is then dropped again and accepted.
  await press('Cancel', page.getByRole('alertdialog').filter({ hasText: 'old' }));
  expect(existsSync(inHome('plugins'))).toBe(false);
  await drop(await kit('1.0.0', ['one', 'two'], ['old']));
  await press('Install with plugins');
  await press('kit');
  await sees('The old plugin');
  await page.keyboard.press('Escape');
  write(inHome('skills/own/mine/SKILL.md'), skillText('mine'));
  // Holds version 1.0.0 of the kit and the user's own skill. It serves twice: after the refusal
  // just below, and after the kill, if the upgrade was rolled back.
  const before = skillState(user.home);
  await drop(await kit('1.1.0', ['one', 'own/mine'], []));
  await sees('called “mine”');
  expect(skillState(user.home)).toEqual(before);

  // Enough skills for the kill to come between two of them.
  const upgrade = await kit('2.0.0', ['one', ...Array.from({ length: 400 }, (_, index) => `more-${index}`)], ['new']);
  // Kills the application as soon as the first of the new skills appears in the folder. `name` can
  // be null, since not every platform reports it.
  const watcher = watch(inHome('skills/kit'), (_, name) => name?.startsWith('more-') && app.process.kill('SIGKILL'));
  await drop(upgrade);
  await press('Install with plugins');
  await new Promise((resolve) => app.process.on('exit', resolve));
  watcher.close();
  // Has to be read before the next start, which settles a change that was left half done and with
  // it the journal.
  const wasFinished = !existsSync(inHome('.quorvel-skill-change/journal.json'));
  await start();
  // Either outcome is right, but nothing in between: all 401 skills of version 2.0.0 ("one" and
  // 400 more), or exactly the state before.
  if (wasFinished) expect(readdirSync(inHome('skills/kit'))).toHaveLength(401);
  else expect(skillState(user.home)).toEqual(before);

  await open('Bundles');
  await drop(await kit('3.0.0', ['one', 'three'], ['new']));
  await press('Install with plugins');
  await sees('v3.0.0');
  // Whether 1.0.0 with "old" or 2.0.0 with "new" was installed until now, "new" alone may be left.
  expect(readdirSync(inHome('plugins'))).toEqual(['new']);
  await press('kit');
  await press('Remove');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await page.getByRole('button', { name: 'kit', exact: true }).waitFor({ state: 'detached' });
  // Neither the skills nor the folder with the record of the change may stay behind.
  await expect.poll(() => existsSync(inHome('.quorvel-skill-change')) || existsSync(inHome('skills/kit'))).toBe(false);
  // The comment written by hand is still the first line, and the removed bundle has left no plugin
  // enabled.
  expect(read(inHome('config.yaml'))).toMatch(/^# Written by hand\n[\s\S]*enabled: \[\]/);
  expect(read(inHome('skills/own/mine/SKILL.md'))).toBe(skillText('mine'));
});
