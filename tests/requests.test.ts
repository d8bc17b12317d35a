/*
 * Plays through what an agent can ask of its user, a password, a secret, an approval or a choice,
 * first with the local engine and then with a remote one over the legacy transports.
 * answerRequests holds that conversation for both and returns the text of the password window,
 * which has to name the right machine each time. The tests share one application and page and run
 * in order; the last one changes the connection and does not change it back. filesWith then looks
 * for the secret in the application's output and on disk.
 */
import { cpSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';
import { FAR_KEY, farHost, startFarEngine } from './far-engine.ts';

const SECRET = 'tr0ub4dor & 3';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;
let far: Awaited<ReturnType<typeof startFarEngine>>;

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  // The far home lies beside the user's, so filesWith, which starts at their common parent,
  // searches both. The filter keeps the engine's own folder out of the copy.
  const farHome = join(dirname(user.home), 'far');
  cpSync(user.home, farHome, { recursive: true, filter: (path) => !path.includes('ostrel-agent') });
  far = await startFarEngine(farHome, `secret=${SECRET}`);
  app = await user.start({ OSTREL_STANDIN: `secret=${SECRET}` });
  page = app.page;
});
afterAll(async () => {
  // If the set-up fails before the far engine has started, far is still undefined here.
  far?.stop();
  await user.remove();
});

const button = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
const sees = (text: string) => page.locator('.transcript').getByText(text).filter({ visible: true }).first().waitFor();
/**
 * The stop button goes when an answer has ended. Waiting for that keeps the next message from
 * falling into a turn that still runs.
 */
const rests = () => button('停止').waitFor({ state: 'detached' });

async function say(text: string) {
  await page.getByRole('textbox', { name: '消息' }).filter({ visible: true }).fill(text);
  await page.keyboard.press('Enter');
}

/** Presses the card's button and answers the window that it opens; null closes that. */
async function enter(pressed: string, value: string | null): Promise<string> {
  // The wait for the new window is set up before the click; the other way round, a window that
  // opens at once could be missed.
  const [dialog] = await Promise.all([page.context().waitForEvent('page'), button(pressed).click()]);
  await dialog.locator('[type=password]').waitFor();
  const text = await dialog.locator('body').innerText();
  if (value !== null) await dialog.locator('[type=password]').fill(value);
  // Not awaited in the window itself, which closes before a click has ended.
  await dialog.evaluate(`setTimeout(() => document.querySelectorAll('button')[${value === null ? 0 : 1}].click())`);
  return text;
}

/**
 * Fails at once if the application has printed the secret; otherwise returns the path of each file
 * that contains it, so an empty list is the good result.
 */
function filesWith(secret: string): string[] {
  expect(app.output()).not.toContain(secret);
  const folder = dirname(user.home);
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // The browser stores what a page keeps in two bytes a letter.
  const spellings = [Buffer.from(secret), Buffer.from(secret, 'utf16le')];
  const paths = files.map((file) => join(file.parentPath, file.name));
  // The letter t is the byte 74 in the first spelling and 74 00 in the second, so a search for one
  // does not find the other.
  return paths.filter((path) => spellings.some((spelling) => readFileSync(path).includes(spelling)));
}

/** Gives back what the window for the password says. */
async function answerRequests(): Promise<string> {
  await say('!secret:sudo');
  // Closing the window must not use up the request: the same card is pressed again on the next
  // line.
  await enter('输入密码', null);
  const said = await enter('输入密码', SECRET);
  await sees('Thank you.');
  await rests();
  await say('!secret');
  await sees('!secret');
  await button('拒绝').waitFor();
  // Typed as a message while a secret is asked for, this must bring up a question that can be
  // cancelled.
  await say(SECRET);
  await button('取消').click();
  await button('拒绝').click();
  await sees('I go on without.');
  await rests();
  // Nothing new is typed. Enter acts on the text that the cancelled message left in the field, and
  // the question must come again although the request has been refused by now.
  await page.keyboard.press('Enter');
  await button('取消').click();
  await say('!secret');
  await button('拒绝').waitFor();
  await say('/deny');
  await button('拒绝').waitFor({ state: 'detached' });
  await rests();

  await say('First !approve');
  await button('批准').click();
  await sees('The folder is gone.');
  await rests();
  await say('Second !approve');
  await page.getByRole('main').getByText('Deletes a folder').waitFor();
  await say('/deny');
  await sees('I leave the folder alone.');
  await sees('已拒绝');
  await rests();

  await say('Both !approve:two');
  await page.locator('.approval').getByText('git push --force').waitFor();
  // One press settles both commands, as the joint answer shows. The two questions further down are
  // answered one at a time.
  await button('批准').click();
  await sees('The folder is gone. All is pushed.');
  await rests();
  await say('Both !clarify:two');
  await button('Sugar').click();
  await button('Tea').click();
  await sees('So it is Sugar. So it is Tea.');
  await rests();
  expect(await page.locator('.steps:visible').count()).toBe(3);
  return said;
}

test('what the agent asks for is asked of the user, and a secret is in no file', async () => {
  expect(await answerRequests()).toContain('本机的 sudo');
  // Fills in the secret without sending it, then searches the disk while it still stands in the
  // field. Since the whole folder is searched, the conversation before must have left no trace
  // either.
  const halfTyped = async (field: Locator) => {
    await field.fill(SECRET);
    await page.waitForTimeout(5000); // So long the browser waits before it stores a page's fields.
    expect(filesWith(SECRET)).toEqual([]);
    await field.fill('');
  };
  await say('!secret');
  await button('拒绝').waitFor();
  await halfTyped(page.getByRole('textbox', { name: '消息' }).filter({ visible: true }));
  await say('/deny');
  await rests();
  await say('!clarify:open');
  await halfTyped(page.getByRole('textbox', { name: 'What may it be?' }));
  await button('跳过 —— 由 Quorvel 决定').click();
  await rests();
});

test('a command is approved only once its end was in sight, also by keyboard', async () => {
  await say('Third !approve:400');
  await page.getByText('滚动到请求末尾后才能批准').waitFor();
  // The typed command must not get round the rule for the button: before the end was in sight it
  // brings only a toast.
  await say('/approve');
  await page.locator('.toast').getByText('批准').waitFor();
  // End moves the request's own box to its last line, which frees the button without a mouse.
  await page.locator('.approval .asked').press('End');
  await button('批准').click();
  await expect.poll(() => page.locator('.prose:visible').last().innerText()).toBe('The folder is gone.');
  await page.getByRole('textbox', { name: '消息' }).filter({ visible: true }).fill('');
});

test('the same on the legacy road, for an engine elsewhere', async () => {
  // The function runs in the page and cannot see this file's variables, so the address and the key
  // are passed as arguments.
  await page.evaluate(
    async ([url, key]) => {
      await ostrelAPI.setConnectionConfig('remote', url as string, key);
      await ostrelAPI.setConnectionChatTransports('legacy', 'legacy');
    },
    [far.url, FAR_KEY],
  );
  // In a new chat, the three visible steps that answerRequests counts at its end are those of this
  // conversation alone.
  await say('/new');
  expect(await answerRequests()).toContain(`到 ${farHost.name} 的连接未加密`);
  expect(filesWith(SECRET)).toEqual([]);
});
