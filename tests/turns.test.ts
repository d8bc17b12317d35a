/*
 * Holds chats through a page in Chinese and checks that questions, commands, cut connections, a
 * killed engine and a restart neither lose nor double a message. One application serves the tests
 * in order until one of them restarts it. `say` sends, `sees` waits for words in the transcript
 * and `rests` for the end of the answer; then `said` gives the visible texts and `stored` counts
 * matching messages in the database. Marks such as !slow:4 in a prompt decide how the answer goes.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, createUser } from './application.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;

beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  app = await user.start();
  page = app.page;
  // The test cuts the page's socket: now, or as the next frame that holds a word has left.
  await page.evaluate(() => {
    // The real send is kept and called first, so the frame is handed over before the socket
    // closes, and what's lost is the reply. `cut` is renewed at each send and so closes the socket
    // used last, also after a reconnect. The page of a later start has none of this.
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (frame) {
      send.call(this, frame);
      Object.assign(globalThis, { cut: () => this.close() });
      if (String(frame).includes('CUT') && String(frame).includes('prompt.submit')) this.close();
    };
  });
});
afterAll(() => user.remove());

const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
const sees = (text: string) => page.locator('.transcript').getByText(text).filter({ visible: true }).first().waitFor();
const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * The stop button is there while an answer runs; with none running this returns at once.
 */
const rests = () => page.getByRole('button', { name: '停止', exact: true }).waitFor({ state: 'detached' });
const said = () => page.locator(':is(.said > p, .prose, .question):visible').allInnerTexts();

async function say(text: string) {
  await field().fill(text);
  await page.keyboard.press('Enter');
}

async function newChat() {
  await say('/new');
  await page.locator('.transcript.blank:visible').waitFor();
}

/**
 * The words go into a LIKE pattern, so a % in them stands for any text: `a.txt%/etc/hosts is
 * wrong` finds a message with the file's name before the sentence. `using` closes the database on
 * return.
 */
function stored(words: string): number {
  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  return db.prepare('SELECT 1 FROM messages WHERE content LIKE ?').all(`%${words}%`).length;
}

test('questions are answered by button, by typing and by skipping; a request outlives its connection', async () => {
  await say('First !clarify');
  await press('Tea');
  await sees('So it is Tea.');
  await rests();
  await say('!clarify:open');
  await sees('待回答');
  await say('Milk');
  await sees('So it is Milk.');
  await rests();
  await say('!clarify');
  await page.getByRole('button', { name: '跳过' }).click();
  await sees('Then I decide');
  await rests();
  expect(await said()).not.toContain('Milk');

  await say('!approve');
  await page.getByRole('main').getByText('Deletes a folder').waitFor();
  // The approval comes after the cut, so it has to reach the engine over a new connection.
  await page.evaluate('cut()');
  await press('批准');
  await sees('The folder is gone.');
  await rests();
  await say('!approve');
  await page.getByRole('main').getByText('Deletes a folder').waitFor();
  // Sent while the approval is open, yet expected below /deny and its answer: it waits for its
  // turn.
  await say('Meanwhile !think');
  await press('拒绝');
  await sees('Done thinking.');
  await rests();
  expect((await said()).slice(-4)).toEqual([
    '/deny',
    'I leave the folder alone.',
    'Meanwhile !think',
    'Done thinking.',
  ]);

  await say('!delegate');
  await sees('Two of three tasks are done.');
  await sees('已完成 2 · 失败 1');
  expect(await page.locator('.subtasks li').count()).toBe(3);
});

test('commands work in the middle of an answer, and what is refused comes back', async () => {
  await newChat();
  await say('Second !slow:4');
  await sees('1');
  await say('/help');
  await say('/status');
  await say('/plain-words Hello !think');
  await sees('Done thinking.');
  await rests();
  // Compares the first seven characters, up to a line break: `Done thinking.` becomes `Done th`.
  // The commands were sent during the count but stand below the finished answer.
  expect((await said()).map((text) => text.slice(0, 7).split('\n')[0]?.trim())).toEqual([
    'Second',
    '1 2 3 4',
    '/help',
    '可用命令',
    '/status',
    expect.any(String),
    '/plain-',
    'Done th',
  ]);

  await page
    .locator('input[type=file]')
    .last()
    .setInputFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('a') });
  // The refused command comes back to the field and the file stays attached. The next message, a
  // path that merely looks like a command, takes it along.
  await say('/nothing here');
  await sees('/nothing。');
  expect(await field().inputValue()).toBe('/nothing here');
  await say('/etc/hosts is wrong !show:title');
  await sees('You have seen');
  expect(stored('a.txt%/etc/hosts is wrong')).toBe(1);
});

test('a message that the engine had waiting is back in the field after a stop', async () => {
  await rests();
  await newChat();
  await say('Busy !slow:300');
  for (const words of ['1 2', '5 6']) {
    await sees(words);
    await page.evaluate('cut()');
  }
  await sees('连接已中断');
  await say('Behind it');
  await sees('8');
  await press('停止');
  await expect.poll(() => field().inputValue()).toBe('Behind it');
  // The waiting message is back in the field, so it may be neither in the database nor in the
  // transcript.
  expect([stored('Behind it'), (await said()).includes('Behind it')]).toEqual([0, false]);
  await field().fill('');
});

test('neither a lost receipt nor a killed engine doubles or loses anything, before a restart or after', async () => {
  await rests();
  await newChat();
  await say('Third: send the invoice CUT !think');
  await sees('Done thinking.');
  await rests();
  await say('/plain-words Fourth !show:notice');
  await sees('You have seen: notice.');
  await rests();
  await say('!slow:3');
  await say('/btw Aside !show:title');
  await sees('1 2 3');
  await sees('You have seen: title.'); // Later it would stand below the next question.
  await rests();
  await say('Last !stuck');
  // Waits until the question is stored, or the kill could come before the engine has it.
  await expect.poll(() => stored('Last !stuck')).toBe(1);
  const { connection } = await page.evaluate(() => ostrelAPI.dashboardStatus('default'));
  process.kill(Number(connection?.pid), 'SIGKILL');
  await sees('连接已中断');
  await say('Again !tool');
  await sees('The file has two lines');
  await rests();
  const before = await said();
  // The reply to the first message was cut off, yet it's stored once. Six things said and five
  // answers make 11, as `Last !stuck` gets none.
  expect([stored('send the invoice'), before.length]).toEqual([1, 11]);

  await app.quit();
  page = (await user.start()).page;
  await page.getByRole('navigation').getByText('Third').click();
  await expect.poll(said).toEqual(before);
  await sees('连接已中断');
});

test('of many chats, marks and words tell which one needs the user, works, or has something new', async () => {
  const begun = ['Drink !clarify', 'Clean !approve', 'Long !slow:300', 'Short !slow:15', 'Closed !slow:15'];
  // The last two must outlast their time in sight, on a busy machine too.
  for (const text of begun) {
    await newChat();
    await say(text);
    await page.getByRole('tab', { name: new RegExp(`^${text}`), selected: true }).waitFor();
  }
  await press('关闭标签 · Closed !slow:15');
  await press('关闭，让它在后台跑完');
  // An empty chat comes to the front, so that none of the five is in view when the marks are read.
  await newChat();
  const list = page.getByRole('navigation').getByRole('listitem');
  const marked = { Drink: '等你处理', Clean: '等你处理', Long: '运行中', Short: '未查看', Closed: '未查看' };
  for (const [name, mark] of Object.entries(marked)) {
    await list.getByRole('button', { name: new RegExp(`^${name} .* ${mark}$`) }).waitFor();
  }
  const spoken = page.locator('[role="status"][aria-atomic="false"]');
  await expect.poll(() => spoken.textContent()).toContain('Closed !slow:15：未查看');

  await list.getByText('Drink').click();
  await expect.poll(() => spoken.textContent()).toContain('提问：What may it be?');
  await press('Tea');
  await expect.poll(() => spoken.textContent()).toContain('回答：So it is Tea.');
  await list.getByText('Closed').click();
  // The exact name has no mark after it: once opened, the chat no longer counts as unseen.
  await list.getByRole('button', { name: 'Closed !slow:15', exact: true }).waitFor();
});
