import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeEach(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
});
afterEach(() => user.remove());

const say = async (page: Page, text: string) => {
  await page.getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
};

test.each(['', 'otherwise'])(
  'from an empty home: install, ask, stop, close, and find the conversation again (%s)',
  async (face) => {
    const first = await user.start({ OSTREL_STANDIN: face });
    await first.page.getByRole('button', { name: '开始使用' }).click();
    await first.page.getByRole('button', { name: '安装 Quorvel' }).click();

    await say(first.page, 'Read the file, please !tool');
    await first.page.getByRole('main').getByText('The file has two lines').waitFor();
    await say(first.page, '!slow:30');
    await first.page.getByRole('button', { name: '停止' }).click();
    await expect.poll(() => first.page.getByRole('button', { name: '停止' }).count()).toBe(0);
    const shown = await transcript(first.page);
    expect(await first.quit()).toBe(0);
    expect(await readFile(join(user.home, 'logs/desktop.log'), 'utf8')).not.toMatch(/token=(?!\*\*\*)/);

    const second = await user.start({ OSTREL_STANDIN: face });
    await second.page.getByRole('navigation').getByText('Read the file, please').click();
    await expect.poll(() => transcript(second.page)).toEqual(shown);
    await second.page.getByRole('textbox').pressSequentially('/plain');
    await second.page.getByRole('option', { name: /plain-words/ }).waitFor();
    await say(second.page, 'One more !tool');
    await expect.poll(() => second.page.getByRole('main').getByText('The file has two lines').count()).toBe(2);
    await second.quit();
  },
);

/** What the user said, in order. */
const transcript = (page: Page) => page.locator('.said > p').allInnerTexts();
