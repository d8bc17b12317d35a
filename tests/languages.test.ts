/*
 * Switches a running application to Hebrew while an answer is still being written, then restarts
 * it to see that the choice was stored. Both starts use the one home made in beforeAll, so the
 * second run knows the language only from what the first left there.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
});
afterAll(() => user.remove());

const direction = (page: Page) => page.locator('html').getAttribute('dir');

test('a chosen language is spoken at once, leaves the work as it is, and holds after a restart', async () => {
  const first = await user.start();
  const { page } = first;
  await page.getByRole('button', { name: '开始使用' }).click();
  await page.getByRole('button', { name: '安装 Quorvel' }).click();
  // Keeps an answer running through the whole switch. The draft typed next is the other piece of
  // work that must survive.
  await page.getByRole('textbox').fill('!slow:120');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '停止' }).waitFor();
  await page.getByRole('textbox').fill('a draft');

  const fetched: string[] = [];
  page.on('request', (request) => void (request.url().endsWith('.js') && fetched.push(request.url())));
  await page.getByRole('button', { name: /^管理/ }).click();
  await page.getByRole('menuitem', { name: '设置' }).click();
  await page.getByRole('button', { name: '语言' }).click();
  const choice = page.getByRole('combobox');
  await choice.waitFor();
  // Counted once the language list is open, so scripts fetched for the settings themselves don't
  // pass for the Hebrew ones.
  const before = fetched.length;
  await choice.selectOption('he');
  await page.getByRole('heading', { name: 'הגדרות' }).waitFor();
  expect(fetched.slice(before), 'Hebrew is fetched only now').not.toEqual([]);
  expect(await direction(page)).toBe('rtl');

  await page.keyboard.press('Escape');
  expect(await page.getByRole('textbox').inputValue()).toBe('a draft');
  // Hebrew has no words for the chat: English answers.
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  // That this button was still there to press shows that the switch hadn't ended the answer; its
  // going shows that the answer can still be stopped.
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  expect(await first.quit()).toBe(0);

  const second = await user.start();
  await second.page.getByRole('navigation').getByRole('button', { name: 'צ׳אט חדש' }).waitFor();
  expect(await direction(second.page)).toBe('rtl');
  expect(await second.page.evaluate(() => ostrelAPI.getLocale())).toBe('he');
  await second.quit();
});
