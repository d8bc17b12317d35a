import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { type Application, createUser } from './application.ts';
import { choosePath } from './chooser.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await start();
  await button('开始使用').click();
  await button('安装 Quorvel').click();
});
afterAll(() => user.remove());

async function start() {
  app = await user.start();
  page = app.page;
}

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const entry = (name: string) => page.getByRole('menuitem', { name, exact: true });
const sidebarRow = (text: string) => page.getByRole('navigation').getByRole('listitem').filter({ hasText: text });
const historyRow = (text: string) => page.locator('.history li').filter({ hasText: text });
const focused = () =>
  page.evaluate(`document.activeElement.getAttribute('aria-label') ?? document.activeElement.textContent`);

async function say(text: string) {
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
}

async function newChat(text: string) {
  await page
    .getByRole('navigation')
    .getByRole('button', { name: /^新建?聊天/ })
    .click();
  await say(text);
  await sidebarRow(text).waitFor();
}

async function chooseFolder(open: () => Promise<unknown>, name: string): Promise<string> {
  const folder = join(dirname(user.home), name);
  mkdirSync(folder);
  await choosePath(page, open, folder);
  return folder;
}

function sql(text: string) {
  using db = new DatabaseSync(join(user.home, 'state.db'), { timeout: 10_000 });
  return db.prepare(text).all();
}

test('a pin, a name and a project outlive a compression, newer conversations and a restart', async () => {
  await newChat('Garden !tool');
  await page.getByRole('main').getByText('The file has two lines').waitFor();

  // By keyboard; Escape saves nothing, though the field then loses the focus.
  await sidebarRow('Garden').getByRole('button').first().focus();
  for (const [name, key] of [
    ['Never', 'Escape'],
    ['Roses', 'Enter'],
  ] as const) {
    await page.keyboard.press('Shift+F10');
    await entry('重命名').press('Enter');
    await expect.poll(focused).toBe('重命名');
    await page.keyboard.type(name);
    await page.keyboard.press(key);
    await expect.poll(focused).toBe(key === 'Enter' ? 'Roses' : 'Garden !tool');
  }
  await page.keyboard.press('Shift+F10');
  await entry('置顶').press('Enter');
  await button('已固定').waitFor();
  await expect.poll(focused).toBe('Roses');

  // By mouse, in the history.
  await page.getByRole('button', { name: '全部聊天' }).click();
  await button('管理 · Roses', historyRow('Roses')).click();
  await entry('移动到项目').click();
  await chooseFolder(() => entry('新建文件夹…').click(), 'beds');
  await historyRow('项目 · beds').waitFor();
  await historyRow('Roses').click({ button: 'right' });
  const exports = await chooseFolder(() => entry('导出留痕').click(), 'exports');
  await page.getByText('已导出').waitFor();
  expect(readdirSync(exports)).toHaveLength(1);
  await button('关闭搜索').click();

  await say('!compact');
  await expect.poll(() => sql(`SELECT 1 FROM sessions WHERE end_reason = 'compression'`).length).toBe(1);
  await app.quit();
  sql(`INSERT INTO sessions (id, source, title, started_at)
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40)
    SELECT 'newer' || i, 'desktop', 'Newer ' || i, unixepoch() + 1 FROM n`);
  await start();
  await sidebarRow('Newer 40').waitFor();
  await page.getByRole('navigation').locator('section', { hasText: '已固定' }).getByText('Roses').waitFor();
  await page.keyboard.press('Control+k');
  await page.getByRole('searchbox').fill('roses');
  await page.locator('.history .result', { hasText: '项目 · beds' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.locator('.history .result :focus').waitFor();
  await page.keyboard.press('ArrowUp');
  await page.locator('[type=search]:focus').waitFor();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('rose'); // in the place of the last search
  expect(await page.getByRole('searchbox').inputValue()).toBe('rose');
  await button('清除搜索').click();
  await button('关闭搜索').click();

  // Whoever deletes by keyboard goes on beside the gap.
  const chats = page.getByRole('navigation').locator('.session .hit');
  const next = await chats.nth(6).textContent();
  await chats.nth(5).focus();
  await page.keyboard.press('Shift+F10');
  await entry('删除').press('Enter');
  await button('删除').press('Enter');
  await expect.poll(focused).toBe(next);
});

test('exactly what the dialog said is deleted, never while it answers, and no word of it stays on the disk', async () => {
  await newChat('First quetzalcoatl !delegate:now');
  await expect
    .poll(() => sql(`SELECT 1 FROM sessions WHERE model_config LIKE '%_delegate_from%'`).length)
    .toBeGreaterThan(0);
  await newChat('Second quetzalcoatl !tool');
  await newChat('Third quetzalcoatl !slow:200');

  async function selectAndAsk() {
    await page.getByRole('button', { name: '全部聊天' }).click();
    if (await button('选择').count()) {
      await button('选择').click();
      for (const name of ['First', 'Second', 'Third']) await historyRow(name).getByRole('checkbox').check();
    }
    await button('删除所选').click();
    await page.getByText('删除所选的 3 个对话').waitFor();
  }
  await selectAndAsk();
  await page.getByText('这个对话还在工作').waitFor();
  await page.locator('.banner').getByText('Third quetzalcoatl').waitFor();
  expect(await button('删除').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await button('关闭搜索').click();
  await button('停止').click();

  await selectAndAsk();
  sql(`INSERT INTO desktop_session_context_folders (session_id, folder_path)
    SELECT DISTINCT session_id, '/work/atlas' FROM messages WHERE content LIKE 'Second%'`);
  await button('删除').click();
  await page.getByText('归属或历史范围变了').waitFor();
  await page.getByText('atlas (/work)').waitFor();
  await page.getByLabel('确认删除这些项目对话').check();
  await button('删除').click();
  await expect.poll(() => page.getByText('quetzalcoatl').count()).toBe(0);
  await app.quit();

  expect(sql('SELECT id FROM sessions')).toHaveLength(41);
  const telling = readdirSync(user.home, { recursive: true, withFileTypes: true }).filter(
    (file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes('zalcoatl'),
  );
  expect(telling.map((file) => file.name)).toEqual([]);
});
