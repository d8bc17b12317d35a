/*
 * Checks that what a user has sent or typed survives a signal, a kill and a crash of the page, and
 * that a waiting message is not sent twice. The suite runs once for an engine that stores a
 * question at once and once for one that stores it with the answer. Its tests share the user, the
 * application and the page and run in order, each starting from the chats and drafts the last one
 * left. A restart replaces app and page, a crash only page, so the helpers read these variables at
 * each call.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { type Application, connect, createUser } from './application.ts';
import { onWindows } from './on-windows.ts';

describe.each(['', 'otherwise'])('with an engine that settles what is open %s', (face) => {
  /** The engine knows a question only once it has answered it. */
  const storesLate = face !== '';
  let user: Awaited<ReturnType<typeof createUser>>;
  let app: Application;
  let page: Page;

  async function start() {
    app = await user.start({ OSTREL_STANDIN: `no-steer,${face}` });
    page = app.page;
    await field().waitFor();
  }

  beforeAll(async () => {
    user = await createUser();
    await writeFirstConfig(user.home);
    await installEngine(user.home);
    await start();
  });
  afterAll(() => user.remove());

  const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
  const sees = (text: string) =>
    page.locator('.transcript').getByText(text).filter({ visible: true }).first().waitFor();
  /** From the sidebar: not all tabs have room. */
  const open = (words: string) => page.getByRole('navigation').getByRole('listitem').filter({ hasText: words }).click();
  const files = () => page.locator('.composer:visible .files .chip').count();
  const kept = () => readdirSync(join(user.home, 'desktop-outbox')).length;

  async function say(text: string) {
    await field().fill(text);
    await page.keyboard.press('Enter');
  }

  // Reads the questions as the engine stored them, oldest first, keeping only the last line of
  // each. A message made of 'Second', a blank line and 'Third !think' is therefore listed as
  // 'Third !think'.
  function asked(): unknown[] {
    using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
    const rows = db.prepare("SELECT content FROM messages WHERE role = 'user' ORDER BY id").all();
    return rows.map(({ content }) => String(content).split('\n').at(-1));
  }

  test('what the engine has not begun is back in its chat after a signal, with its files, and is sent only once', async () => {
    // The long count keeps the engine busy, so the two messages after it have to wait.
    await say('First !slow:60');
    await sees('1 2');
    await page
      .locator('input[type=file]')
      .last()
      .setInputFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('a') });
    await page.locator('.composer .files .text-file').waitFor(); // while it is read, a second chip says so
    await say('Second');
    await say('Third !think');
    app.process.kill('SIGTERM');
    // Only after the exit is the database at rest and a new start possible. The listener is not
    // too late: the event cannot arrive before this code gives up its turn.
    await new Promise((resolve) => app.process.on('exit', resolve));
    const stored = storesLate ? [] : ['First !slow:60'];
    expect(asked()).toEqual(stored);

    await start();
    const waited = 'Second\n\nThird !think';
    // The waiting messages come back as one draft, joined by a blank line. An engine that stores
    // late has no record of the first question either, so that one returns too, in front of them.
    await expect.poll(() => field().inputValue()).toBe(storesLate ? `First !slow:60\n\n${waited}` : waited);
    expect(await files()).toBe(1);
    // Taking the slow question out of the draft makes both engines receive the same text from here
    // on.
    if (storesLate) await field().fill(waited);
    else await sees('First !slow:60');
    await field().press('Enter');
    await sees('Done thinking.');
    // One new row, whichever engine it is: two rows in all if the first question was stored,
    // otherwise one. Sending the draft twice would add another.
    expect(asked()).toEqual([...stored, 'Third !think']);
    await expect.poll(kept).toBe(0);
  });

  test.skipIf(onWindows)('what was sent is back also when Quorvel was killed before it had read it', async () => {
    // A stopped process runs no code, and SIGKILL ends it without waking it, so it never gets to
    // read the message sent in between. Windows has no such stop signal, hence the skip.
    app.process.kill('SIGSTOP');
    await say('Unread');
    app.process.kill('SIGKILL');
    await new Promise((resolve) => app.process.on('exit', resolve));
    await start();
    await expect.poll(() => field().inputValue()).toBe('Unread');
    await field().fill('');
  });

  test('a window asks before its closing cuts an answer, or helpers that work on after theirs', async () => {
    const question = page.getByRole('alertdialog');
    const stay = () => question.getByRole('button', { name: '取消' }).click();
    page.on('dialog', () => {}); // Without it, this end of the line would let the window close.
    await say('/new');
    await page.locator('.transcript.blank:visible').waitFor();
    await say('Help me !delegate:3');
    await sees('Three helpers are at work.');
    // Leaves the answer time to end, so that only the helpers are still at work when the window is
    // to close.
    await wait(2500);
    // With runBeforeUnload the call runs the page's handlers and returns without waiting for the
    // page to go, so the question can be answered afterwards.
    await page.close({ runBeforeUnload: true });
    await question.getByText('仍在后台运行的任务').waitFor();
    await stay();
    await sees('Two of three tasks are done.');
    await say('Other !slow:90');
    await sees('1 2');
    await page.close({ runBeforeUnload: true });
    await stay();
    await sees('3');
  });

  test('a page that dies comes back with its chats and what waited; one that dies again says so', async () => {
    const die = async () => {
      const line = await page.context().newCDPSession(page);
      // Listening starts before the command is sent, or a quick crash could pass unnoticed.
      const gone = page.waitForEvent('crash');
      line.send('Page.crash').catch(() => {}); // nobody is left to answer
      await gone;
    };
    await say('Waiting');
    // The slow answer in this chat is still running, so 'Waiting' cannot begin. The outbox must
    // hold its two files before the page is made to die.
    await expect.poll(kept).toBe(2);
    await page.keyboard.press('Control+n');
    await say('Short !slow:20');
    await sees('1 2');
    // Each scene gets a chat of its own, so the page dies with a running answer, an open question,
    // an open approval and a draft all at once.
    for (const [scene, asks] of [
      ['!clarify', 'What may it be?'],
      ['!approve', 'Deletes a folder'],
    ] as const) {
      await page.keyboard.press('Control+n');
      await say(scene);
      await page.getByRole('main').getByText(asks).filter({ visible: true }).waitFor();
    }
    await page.keyboard.press('Control+n');
    await field().fill('Half written');
    // Dying before the tabs are stored would lose the draft and fail the check below by chance.
    await page.waitForFunction(() => sessionStorage.getItem('open-tabs')?.includes('Half written'));
    await die();
    // The old page object is of no use after the crash. The application itself has kept running,
    // so its port still leads to the new page.
    page = await connect(app.port);
    await expect.poll(() => field().inputValue()).toBe('Half written');
    await open('Short');
    await page.getByRole('button', { name: '停止' }).filter({ visible: true }).waitFor();
    await open('clarify');
    await page.getByRole('button', { name: 'Tea' }).click();
    await sees('So it is Tea.');
    await open('approve');
    await page.getByRole('button', { name: '批准' }).click();
    await sees('The folder is gone.');
    await open('Help me');
    await expect.poll(() => field().inputValue()).toBe('Waiting');
    await sees('Other !slow:90');
    const dieAgain = async () => {
      await die();
      page = await connect(app.port);
      // isVisible does not wait. Waiting first for either the notice or a usable field makes sure
      // that its answer is about a page that has come up.
      const told = page.getByText('窗口接连两次停止工作');
      await told.or(field()).first().waitFor();
      return told.isVisible();
    };
    // On a full machine the last time is forgotten by now, and the page just comes back once more.
    expect((await dieAgain()) || (await dieAgain())).toBe(true);
    await page.getByRole('button', { name: '重新加载' }).click();
    await expect.poll(() => field().inputValue()).toBe('Waiting');
    await open('Short');
    // The full row from 1 to 20 shows that no number was lost while the page was dead.
    await sees(Array.from({ length: 20 }, (_, second) => second + 1).join(' '));
  });
});
