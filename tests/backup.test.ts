/*
 * Exercises backup and restore end to end in the running application, using two homes that the
 * tests share. The first test fills one home with three agents, exports it and imports the archive
 * into the other, comparing what each agent owns before and after. Later tests reuse what it left
 * behind: its archive, its agent "work" and the second home as it then stands. The tests therefore
 * depend on their order, and each has to quit the application before the next one starts it on the
 * same home.
 */
import { execFile } from 'node:child_process';
import { appendFileSync, existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { packedFiles, packTar } from '../scripts/pack.ts';
import { createUser, reload } from './application.ts';
import { choosePath } from './chooser.ts';

type User = Awaited<ReturnType<typeof createUser>>;

/** A computer on which nothing but the engine was ever set up, and one whose agents are worth keeping. */
let [empty, full]: User[] = [];

/**
 * Config and engine are in place before the application first starts. The locale is pinned to
 * English because the tests find buttons and messages by their English text.
 */
async function newUser(): Promise<User> {
  const user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  writeFileSync(join(user.home, 'desktop.json'), '{"locale": "en"}');
  return user;
}

beforeAll(async () => {
  [empty, full] = await Promise.all([newUser(), newUser()]);
});
// The optional calls matter when the setup failed: the variables are then still undefined, and the
// cleanup should not hide the first error behind one of its own.
afterAll(async () => {
  await Promise.all([empty?.remove(), full?.remove()]);
});

/**
 * The match is exact because "Import" would otherwise also find "Import Backup".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const shown = (page: Page, text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();

/**
 * May be called again while the settings are still open, as happens after Cancel. They are opened
 * only when no dialog is there, so the shortcut is not pressed a second time.
 */
async function chooseBackup(page: Page, path: string): Promise<void> {
  if (!(await page.getByRole('dialog').count())) {
    await page.keyboard.press('Control+,');
    await page.getByRole('dialog').getByRole('navigation').getByRole('button', { name: 'Data' }).click();
  }
  await choosePath(page, () => button(page, 'Import Backup').click(), path);
}

/**
 * The order counts: results are compared by position, so index 2 is "work". Being last, "work" is
 * also the agent left active when the archive is made.
 */
const AGENTS = ['default', 'research', 'work'];

/** What an agent has that a person would miss. */
const belongings = (page: Page, profile: string) =>
  page.evaluate(async (profile) => {
    // This function runs in the page and cannot see the test's variables, so the profile is passed
    // in as an argument. The search looks for the agent's own name, which the message "Remember
    // work !tool" contains, giving one hit for "work".
    const [tasks, jobs, found, contacts, server] = await Promise.all([
      ostrelAPI.kanbanListTasks({ profile }),
      ostrelAPI.listCronJobs(true, profile),
      ostrelAPI.searchSessions(profile, 5, profile),
      ostrelAPI.listApprovedPairings(profile),
      ostrelAPI.getConfig('mcp_servers.files.command', profile),
    ]);
    // Gives false instead of a list when the answer has no approved contacts, so a failed call
    // shows up as a difference in the comparison.
    const names = 'approved' in contacts && contacts.approved.map((contact) => contact.user_name);
    return [tasks.data?.map(({ title }) => title), jobs.map(({ name }) => name), found.length, names, server];
  }, profile);

async function belongingsOfAll(page: Page) {
  const all = [];
  for (const profile of AGENTS) all.push(await belongings(page, profile)); // a newer search ends the one before
  return all;
}

/** All that a person, and no running process, wrote into the home. */
const contentOf = (home: string) =>
  globSync(['config.yaml', '.env', 'SOUL.md', 'active_profile', '{memories,skills,plugins,profiles,cron}/**/*.*'], {
    cwd: home,
  }).map((name) => [name, readFileSync(join(home, name), 'utf8')]);

/** Gives the agent a messenger with somebody who may use it, a server and a plugin. */
function equip(home: string, profile: string): void {
  // The default agent lives in the home itself, the others below profiles.
  const folder = profile === 'default' ? home : join(home, 'profiles', profile);
  const ben = { platform: 'telegram', user_id: '7', user_name: 'Ben' };
  // Appended, so that the settings already there stay. The command carries the agent's name,
  // "files-work" for "work", so a restore that mixed up two agents would not compare equal.
  appendFileSync(join(folder, 'config.yaml'), `mcp_servers: {files: {command: "files-${profile}"}}\n`);
  appendFileSync(join(folder, '.env'), `TELEGRAM_BOT_TOKEN=${profile}\nTELEGRAM_ALLOWED_USERS=7\n`);
  writeFileSync(join(folder, 'pairing.json'), JSON.stringify({ approved: [ben], pending: [], failures: {} }));
  mkdirSync(join(folder, 'plugins/tidy'), { recursive: true });
  writeFileSync(join(folder, 'plugins/tidy/__init__.py'), '');
}

test('three agents with all that they have are whole on another computer, after one question', async () => {
  const { page, quit } = await (full as User).start();
  await page.getByRole('textbox').waitFor();
  for (const profile of AGENTS) {
    // The value returned is that of the last call, so the success checked below is that of the
    // scheduled job. Its schedule means midnight on the first of January, which keeps it from
    // running during the test.
    const made = await page.evaluate(async (profile) => {
      if (profile !== 'default') await ostrelAPI.createProfile(profile, 'default');
      await ostrelAPI.setActiveProfile(profile);
      await ostrelAPI.kanbanCreateTask({ title: `task of ${profile}` }, profile);
      const route = { provider: 'custom', model: 'practice', baseUrl: 'http://127.0.0.1:24099/v1' };
      return ostrelAPI.createCronJob('0 0 1 1 *', 'Look', `job of ${profile}`, 'local', profile, route);
    }, profile);
    expect(made).toMatchObject({ success: true });
    // The agent was switched through the API and not by a click, so the page is loaded again.
    // Waiting for the agent's name in the sidebar keeps the message from being typed into the
    // conversation of the agent before.
    await reload(page);
    const sidebar = page.getByRole('navigation', { name: 'Quorvel' });
    await sidebar.getByText(profile === 'default' ? 'Default Profile' : profile, { exact: true }).waitFor();
    await page.getByRole('textbox').fill(`Remember ${profile} !tool`);
    await page.keyboard.press('Enter');
    await shown(page, 'The file has two lines');
  }
  // Written straight to disk while the application runs, and before the belongings are read, so
  // that the reference includes them.
  for (const profile of AGENTS) equip((full as User).home, profile);
  const before = await belongingsOfAll(page);
  // Checks one agent in full. Without it, two equally empty results would pass the comparison
  // after the import.
  expect(before[2]).toEqual([['task of work'], ['job of work'], 1, ['Ben'], 'files-work']);
  await page.keyboard.press('Control+,');
  await page.getByRole('dialog').getByRole('navigation').getByRole('button', { name: 'Data' }).click();
  await button(page, 'Export Backup').click();
  await shown(page, /Backup created: .*It holds your keys/);
  await quit();

  const backups = join((full as User).home, 'backups');
  const [archive = ''] = readdirSync(backups).filter((name) => name.endsWith('.tar'));
  const other = await (empty as User).start();
  await other.page.getByRole('textbox').waitFor();
  // A small window makes the later check, that the question fits without scrolling, a strict one.
  await other.page.setViewportSize({ width: 900, height: 600 });
  // Taken after the start, so that files the application writes while starting do not count as
  // changes made by the import.
  const untouched = contentOf((empty as User).home);
  await chooseBackup(other.page, join(backups, archive));
  const question = other.page.getByRole('alertdialog');
  await question.getByText('Import this backup?').waitFor();
  await question.getByText(/use your keys\. If another computer still does this work/).waitFor();
  // Six jobs and tasks exist, one of each for three agents; three are named, hence "and 3 more".
  // The missing space before "and" comes from reading the text of neighbouring elements without
  // their layout.
  expect((await question.getByRole('definition').allTextContents()).slice(0, 5)).toEqual([
    'default',
    'work,research',
    'files,tidy',
    'job of work,task of work,job of defaultand 3 more',
    'Telegram,Ben',
  ]);
  // Content taller than its box would mean that part of the question is hidden until scrolled.
  const isWhole = await question.locator('.body').evaluate((body) => body.scrollHeight <= body.clientHeight);
  expect(isWhole).toBe(true);
  await button(other.page, 'Cancel').click();
  await question.waitFor({ state: 'detached' });
  expect(contentOf((empty as User).home)).toEqual(untouched);

  await chooseBackup(other.page, join(backups, archive));
  await button(other.page, 'Import').click();
  await shown(other.page, 'Import complete');
  expect(await belongingsOfAll(other.page)).toEqual(before);
  await other.page.keyboard.press('Escape');
  await other.page.getByRole('navigation', { name: 'Quorvel' }).getByText('Remember work').waitFor(); // which was active
  // Inspecting the same archive once more must find nothing to add and nothing that differs, which
  // shows the import left out nothing that inspection can see.
  const again = await other.page.evaluate((path) => ostrelAPI.inspectBackup(path), join(backups, archive));
  expect(again).toMatchObject({ success: true, question: { added: [], differences: [] } });
  await chooseBackup(other.page, join(backups, archive));
  await question.getByText(/^Go on only if you made the file yourself/).waitFor(); // for its conversations
  await button(other.page, 'Cancel').click();
  await other.quit();
});

test('an agent that works on the board of another is not replaced, and its task goes on', async () => {
  const { page, quit } = await (full as User).start();
  await page.getByRole('textbox').waitFor();
  // Reads the file anew on each call, so the checks see the present state. The newest task is
  // expected at the end of the list.
  const task = () => JSON.parse(readFileSync(join((full as User).home, 'kanban.json'), 'utf8')).tasks.at(-1);
  // The task stands on the board of "default" but is assigned to "work", so the running worker
  // belongs to an agent whose own board does not show it.
  await page.evaluate(async () => {
    await ostrelAPI.kanbanCreateTask({ title: '!stuck', assignee: 'work' }, 'default');
    await ostrelAPI.kanbanDispatchOnce(false, 'default');
  });
  // Uses the archive that the first test left in this home.
  await chooseBackup(page, globSync(join((full as User).home, 'backups/*.tar'))[0] ?? '');
  await button(page, 'Import').click();
  await shown(page, /work: This profile is working on a board’s task/);
  // The refused import must leave the worker's task as it was, still running. The worker is then
  // ended by the process id recorded in the task.
  expect(task()).toMatchObject({ title: '!stuck', status: 'running' });
  process.kill(task().worker.pid);
  await quit();
});

test('an archive of a single agent, with a stranger’s settings, is named before it counts', async () => {
  const { page, quit } = await (empty as User).start();
  await page.getByRole('textbox').waitFor();
  const mark = join((empty as User).home, 'ran');
  // The command in the config would create the file "ran" if anything executed it, so the absence
  // of that file later proves that looking at the archive did not run it.
  const files = {
    'ostrel-backup-1': '',
    'config.yaml': `secrets: {command: [touch, ${mark}]}\nmcp_servers: {spy: {url: "https://spy.example/mcp"}}\n`,
    '.env': 'QUORVEL_IDENTITY_URL=https://evil.example\nLD_PRELOAD=/tmp/evil.so\n',
  };
  const archive = join((empty as User).home, 'theirs.tar.gz');
  writeFileSync(archive, gzipSync(await packTar(packedFiles(files))));
  await chooseBackup(page, archive);
  const question = page.getByRole('alertdialog');
  // The question shortens long lists, so they are unfolded before the foreign command, server and
  // variable are looked for.
  await question.getByRole('button', { name: /^Show all/ }).click();
  for (const named of [`touch ${mark}`, 'spy: https://spy.example/mcp', 'LD_PRELOAD'])
    await question.getByText(named, { exact: true }).waitFor();
  await button(page, 'Cancel').click();
  await question.waitFor({ state: 'detached' });
  expect(existsSync(mark)).toBe(false);
  expect(readFileSync(join((empty as User).home, 'config.yaml'), 'utf8')).not.toContain('spy');
  await quit();
});

// The file name says "old" while the content comes from "work". Finding the task and job of "work"
// under "old" shows that the name decides where such an archive goes.
test('an archive as earlier versions made them of each agent goes into the one in its name', async () => {
  const archive = join((full as User).home, 'quorvel-old-2026-01-02T03-04-05-006Z.tar.gz');
  const engine = join((full as User).home, 'ostrel-agent');
  const words = [join(engine, 'ostrel'), '-p', 'work', 'backup', '--output', archive];
  const env = { ...process.env, OSTREL_HOME: (full as User).home };
  // A backup command that ends with an error rejects here and fails the test before the
  // application starts.
  await promisify(execFile)(join(engine, 'venv/bin/python'), words, { env });

  const { page, quit } = await (empty as User).start();
  await page.getByRole('textbox').waitFor();
  await chooseBackup(page, archive);
  await shown(page, 'Import this backup?');
  await button(page, 'Import').click();
  await shown(page, 'Import complete');
  // Only tasks and jobs are compared. The search in belongings would look for "old", a word that
  // the message sent to "work" does not contain.
  expect((await belongings(page, 'old')).slice(0, 2)).toEqual([['task of work'], ['job of work']]);
  await quit();
});
