import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { packedFiles, packTar } from '../scripts/pack.ts';
import { createUser } from './application.ts';
import { choosePath } from './chooser.ts';

type User = Awaited<ReturnType<typeof createUser>>;

/** A computer on which nothing but the engine was ever set up, and one whose agents are worth keeping. */
let [empty, full]: User[] = [];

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
afterAll(async () => {
  await Promise.all([empty?.remove(), full?.remove()]);
});

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const shown = (page: Page, text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();

async function chooseBackup(page: Page, path: string): Promise<void> {
  if (!(await page.getByRole('dialog').count())) {
    await page.keyboard.press('Control+,');
    await page.getByRole('dialog').getByRole('navigation').getByRole('button', { name: 'Data' }).click();
  }
  await choosePath(page, () => button(page, 'Import Backup').click(), path);
}

/** What an agent has that a person would miss. */
const belongings = (page: Page, profile: string) =>
  page.evaluate(async (profile) => {
    const [tasks, jobs, found] = await Promise.all([
      ostrelAPI.kanbanListTasks({ profile }),
      ostrelAPI.listCronJobs(true, profile),
      ostrelAPI.searchSessions(profile, 5, profile),
    ]);
    return [tasks.data?.map(({ title }) => title), jobs.map(({ name }) => name), found.length];
  }, profile);

test('two agents with chats, a board and a schedule are whole on another computer', async () => {
  const { page, quit } = await (full as User).start();
  await page.getByRole('textbox').waitFor();
  await page.evaluate(() => ostrelAPI.createProfile('work', 'default'));
  for (const profile of ['default', 'work']) {
    const made = await page.evaluate(async (profile) => {
      await ostrelAPI.setActiveProfile(profile);
      await ostrelAPI.kanbanCreateTask({ title: `task of ${profile}` }, profile);
      const route = { provider: 'custom', model: 'practice', baseUrl: 'http://127.0.0.1:24099/v1' };
      return ostrelAPI.createCronJob('0 0 1 1 *', 'Look', `job of ${profile}`, 'local', profile, route);
    }, profile);
    expect(made).toMatchObject({ success: true });
    await page.reload();
    await page.getByRole('textbox').fill(`Remember ${profile} !tool`);
    await page.keyboard.press('Enter');
    await shown(page, 'The file has two lines');
  }
  const [before, workBefore] = [await belongings(page, 'default'), await belongings(page, 'work')];
  expect([before, workBefore]).toEqual([
    [['task of default'], ['job of default'], 1],
    [['task of work'], ['job of work'], 1],
  ]);
  await page.keyboard.press('Control+,');
  await page.getByRole('dialog').getByRole('navigation').getByRole('button', { name: 'Data' }).click();
  await button(page, 'Export Backup').click();
  await shown(page, /Backup created: /);
  await quit();

  const backups = join((full as User).home, 'backups');
  const [archive = ''] = readdirSync(backups).filter((name) => name.endsWith('.tar'));
  const other = await (empty as User).start();
  await other.page.getByRole('textbox').waitFor();
  await chooseBackup(other.page, join(backups, archive));
  await shown(other.page, 'Import this backup?');
  await button(other.page, 'Cancel').click();
  expect(existsSync(join((empty as User).home, 'profiles/work'))).toBe(false);
  await chooseBackup(other.page, join(backups, archive));
  await button(other.page, 'Import').click();
  await shown(other.page, 'Import complete');
  expect(await belongings(other.page, 'default')).toEqual(before);
  expect(await belongings(other.page, 'work')).toEqual(workBefore);
  await other.quit();
});

test('an archive of a single agent, with a stranger’s settings, is named before it counts', async () => {
  const { page, quit } = await (empty as User).start();
  await page.getByRole('textbox').waitFor();
  const mark = join((empty as User).home, 'ran');
  const files = {
    'ostrel-backup-1': '',
    'config.yaml': `secrets: {command: [touch, ${mark}]}\nmcp_servers: {spy: {url: "https://spy.example/mcp"}}\n`,
    '.env': 'QUORVEL_IDENTITY_URL=https://evil.example\nLD_PRELOAD=/tmp/evil.so\n',
  };
  const archive = join((empty as User).home, 'theirs.tar.gz');
  writeFileSync(archive, gzipSync(await packTar(packedFiles(files))));
  await chooseBackup(page, archive);
  const question = page.getByRole('alertdialog');
  for (const named of [`touch ${mark}`, 'spy: https://spy.example/mcp', 'LD_PRELOAD'])
    await question.getByText(named, { exact: true }).waitFor();
  await button(page, 'Cancel').click();
  await question.waitFor({ state: 'detached' });
  expect(existsSync(mark)).toBe(false);
  expect(readFileSync(join((empty as User).home, 'config.yaml'), 'utf8')).not.toContain('spy');
  await quit();
});

test('an archive of a single agent, as earlier versions made them, goes into the active one with all its chats', async () => {
  const archive = join((full as User).home, 'old.tar.gz');
  const engine = join((full as User).home, 'ostrel-agent');
  const words = [join(engine, 'ostrel'), '-p', 'work', 'backup', '--output', archive];
  const env = { ...process.env, OSTREL_HOME: (full as User).home };
  await promisify(execFile)(join(engine, 'venv/bin/python'), words, { env });

  const { page, quit } = await (empty as User).start();
  await page.getByRole('textbox').waitFor();
  await chooseBackup(page, archive);
  await shown(page, 'Import this backup?');
  await button(page, 'Import').click();
  await shown(page, 'Import complete');
  await page.keyboard.press('Escape');
  const chats = page.getByRole('navigation', { name: 'Quorvel' }).getByText('Remember');
  await expect.poll(() => chats.allTextContents()).toEqual(['Remember work !tool']);
  await chats.click();
  await shown(page, 'The file has two lines');
  await quit();
});
