/*
 * Breaks the installed engine while the application runs, kills its process and has it installed
 * again from the warning in the window, to show that two tabs keep their transcript and their
 * unsent text. One page serves the whole test. The field locator is resolved anew at each use, so
 * after a change of tab it means the field that is visible then.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
});
afterAll(() => user.remove());

test('the tabs and what was typed in them outlive a repair of the engine', async () => {
  const { page, quit } = await user.start();
  const field = page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  await field.fill('Garden !tool');
  await field.press('Enter');
  await page.getByRole('main').getByText('The file has two lines').waitFor();
  await page.getByRole('button', { name: '停止', exact: true }).waitFor({ state: 'detached' });

  // Written before the kill: the running process has its code loaded, but any later start from
  // this main.py ends at the import.
  writeFileSync(join(user.home, 'ostrel-agent', 'ostrel_cli', 'main.py'), 'import gone_for_good\n');
  const { connection } = await page.evaluate(() => ostrelAPI.dashboardStatus('default'));
  process.kill(Number(connection?.pid), 'SIGKILL');
  await page
    .getByRole('navigation')
    .getByRole('button', { name: /^新建?聊天/ })
    .click();
  await field.fill('A long letter');
  await field.press('Enter');
  // With the engine gone, Enter must leave the text where it is. The end of the test looks for it
  // in this tab again.
  await expect.poll(() => field.inputValue()).toBe('A long letter');
  await page.getByRole('tab', { name: /Garden/ }).click();
  await page.getByRole('main').getByText('The file has two lines').waitFor();
  await field.fill('And the roses? !think');

  writeFileSync(join(user.home, '.env'), '');
  await page.evaluate(() => void dispatchEvent(new Event('focus')));
  await page.getByText('未设置 API Server Key').filter({ visible: true }).waitFor();

  await page.locator('.engine-warning').getByRole('button', { name: '重新安装' }).click();
  await page.getByRole('button', { name: '安装 Quorvel' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // No second focus event is sent: the installation itself has to make the warning go.
  await page.getByText('未设置 API Server Key').filter({ visible: true }).waitFor({ state: 'detached' });

  await page.getByRole('main').getByText('The file has two lines').waitFor();
  expect(await field.inputValue()).toBe('And the roses? !think');
  await expect.poll(() => page.getByRole('tab').count()).toBe(2);
  await field.press('Enter');
  await page.getByRole('main').getByText('Done thinking.').waitFor();
  await page.getByRole('tab').last().click();
  await expect.poll(() => field.inputValue()).toBe('A long letter');
  await quit();
});
