/** An engine behind an address whose chats take the legacy road. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { root } from '../scripts/build.ts';
import { createUser } from './application.ts';
import { FAR_KEY, startFarEngine } from './far-engine.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let far: string;
let others: string;
const ends: (() => unknown)[] = [];

beforeAll(async () => {
  user = await createUser();
  const model = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  ends.push(() => model.kill());
  const address = String(await once(model.stdout, 'data')).trim();
  async function engine(name: string): Promise<string> {
    const home = join(dirname(user.home), name);
    mkdirSync(join(home, 'garden'), { recursive: true });
    writeFileSync(join(home, 'config.yaml'), `model: {provider: custom, default: practice, base_url: "${address}"}\n`);
    const { url, stop } = await startFarEngine(home);
    ends.push(stop);
    return url;
  }
  far = await engine('far');
  const connection = { connectionMode: 'remote', remoteUrl: far, remoteApiKey: FAR_KEY };
  others = await engine('others');
  mkdirSync(user.home, { recursive: true });
  writeFileSync(join(user.home, 'desktop.json'), JSON.stringify({ ...connection, remoteChatTransport: 'legacy' }));
});
afterAll(async () => {
  for (const end of ends) end();
  await user.remove();
});

const sidebarRow = (page: Page, words: string) =>
  page.getByRole('navigation').getByRole('listitem').filter({ hasText: words });

async function start() {
  const app = await user.start();
  await app.page.setViewportSize({ width: 1400, height: 800 });
  return app;
}

async function say(page: Page, words: string) {
  await page.locator('textarea').filter({ visible: true }).fill(words);
  await page.keyboard.press('Enter');
}

test('a chat stands in the sidebar and the chip offers its folder, also after a restart; another engine can’t go on with it, and gets nothing of a new one', async () => {
  const garden = join(dirname(user.home), 'far', 'garden');
  const first = await start();
  await first.page.locator('.folder-chip:visible').click();
  await first.page.getByRole('menuitem', { name: '选择文件夹' }).click();
  await first.page.getByRole('dialog').getByRole('textbox').fill(garden);
  await first.page.getByRole('button', { name: '选择文件夹', exact: true }).click();
  await say(first.page, 'Roses need pruning');
  await first.page.getByRole('main').getByText('This is practice, the').waitFor();
  await sidebarRow(first.page, 'Roses').waitFor();
  const [before] = await first.page.evaluate(() => ostrelAPI.syncSessionCache('default', 'sidebar'));
  await say(first.page, 'In short !compact');
  const listed = () => first.page.evaluate(() => ostrelAPI.syncSessionCache('default', 'sidebar'));
  await expect.poll(async () => (await listed())[0]?.id ?? before?.id).not.toBe(before?.id);
  await first.quit();

  const { page, quit } = await start();
  await sidebarRow(page, 'Roses').waitFor();
  await page.locator('.folder-chip:visible').click();
  await page.getByRole('menuitem', { name: 'garden' }).click();
  const newChat = () =>
    Promise.all([page.locator('.folder-chip:visible').innerText(), page.locator('textarea:visible').inputValue()]);
  await page.locator('textarea:visible').fill('Lilies, too');
  await expect.poll(newChat).toEqual(['garden', 'Lilies, too']);

  await page.evaluate(() => ostrelAPI.setConnectionChatTransports('auto', 'auto'));
  await sidebarRow(page, 'Roses').click();
  await page.getByRole('main').getByText('I summed up what we said').waitFor();
  await page.evaluate(([url, key]) => ostrelAPI.setConnectionConfig('remote', url ?? '', key), [others, FAR_KEY]);
  await sidebarRow(page, 'Roses').waitFor({ state: 'detached' });
  await say(page, 'And weeds?');
  await page.getByRole('main').getByText('此会话属于之前连接的引擎').first().waitFor();
  expect(await page.locator('textarea').filter({ visible: true }).inputValue()).toBe('And weeds?');

  await page.getByRole('tab', { name: '新对话' }).click();
  await expect.poll(newChat).toEqual(['选择文件夹', '']);
  await page.evaluate(([url, key]) => ostrelAPI.setConnectionConfig('remote', url ?? '', key), [far, FAR_KEY]);
  await expect.poll(newChat).toEqual(['garden', 'Lilies, too']);
  await quit();
});
