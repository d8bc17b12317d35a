/*
 * Drives the application through one Playwright page, over an engine store that is filled before
 * the application starts. The setup writes two stored chats, one very long and one with pictures,
 * paths, a table and code, and the tests then read, scroll, copy, drop, paste and search in them.
 * User, page and the list of requested picture addresses are shared, so what one test opens is
 * still there for the next. Fresh chats get their answers from the practice model, where `!slow`
 * in a prompt keeps an answer running while the test does something else.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { createEngineStore } from '../src/main/history/engine-store.fixture.ts';
import { createUser } from './application.ts';

/**
 * Serves twice: as the reply to the intercepted picture request, and as the screenshot pasted into
 * the text field.
 */
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

let user: Awaited<ReturnType<typeof createUser>>;
let page: Page;
/**
 * Filled by the route handler below. It is not emptied between tests, so the check that nothing
 * was asked covers the whole run up to that point.
 */
const requested: string[] = [];

beforeAll(async () => {
  user = await createUser();
  await installEngine(user.home);
  await writeFirstConfig(user.home);
  await mkdir(join(user.home, 'photos'));
  await writeFile(join(user.home, 'report.pdf'), '%PDF-1.4');
  // The store has to be complete and closed before the application starts, since the tests look
  // for these chats in the sidebar without reloading.
  fill();
  ({ page } = await user.start());
  // Requests to this host are answered here and never reach the network. The address is noted
  // before the reply, with its query, so a picture loaded too early leaves a trace.
  await page.route(/pictures\.example/, (route) => {
    requested.push(route.request().url());
    return route.fulfill({ contentType: 'image/png', body: Buffer.from(PNG, 'base64') });
  });
});
afterAll(() => user.remove());

/**
 * Writes straight into the engine's store, past the application. Both chats go in as one
 * transaction, which spares more than 3,000 inserts a commit of their own.
 */
function fill(): void {
  const store = createEngineStore(user.home);
  // The age is in seconds and is taken off the present time: "Long" began 10 seconds ago and
  // "Outside" 20, so "Long" is the newer one.
  const session = (id: string, age: number) =>
    store.session(id, { title: id, initiator_kind: 'desktop_user', started_at: Date.now() / 1000 - age });
  store.db.exec('BEGIN');
  session('Long', 10);
  // The id ties the two halves of a tool call together: the assistant's message carries it in
  // `tool_calls`, the tool's message in `tool_call_id`.
  const call = { id: 'c', function: { name: 'read_file', arguments: '{"path":"/var/big.log"}' } };
  store.message('Long', 'user', 'The first question');
  store.message('Long', 'assistant', '', { tool_calls: JSON.stringify([call]) });
  // Each line has 10 characters with its line break, so the output comes to 300,000. The padded
  // numbers make a line such as `line07000` findable as a plain substring.
  const output = Array.from({ length: 30_000 }, (_, n) => `line${String(n).padStart(5, '0')}\n`).join('');
  store.message('Long', 'tool', output, { tool_call_id: 'c', tool_name: 'read_file' });
  // 1,500 pairs make 3,000 messages. The list under an answer has `n % 7` items, from none to six,
  // so row heights differ and can't be guessed from one another; Answer 1499 has one item.
  for (let n = 0; n < 1500; n++) {
    store.message('Long', 'user', `Question ${n}`);
    store.message('Long', 'assistant', `**Answer ${n}**\n\n${'- item\n'.repeat(n % 7)}`);
  }
  session('Outside', 20);
  store.message('Outside', 'user', 'Show me');
  const table = `| File | Pages |\n|---|---|\n| ${join(user.home, 'report.pdf')} | 3 |`;
  // After the escapes of the template literal the second paragraph reads `\\host\share\b.png`, a
  // network path. The `<` in the code block is there for the copying test, which expects it
  // escaped.
  store.message(
    'Outside',
    'assistant',
    `![chart](https://pictures.example/a.png?secret)\n\n\\\\host\\share\\b.png\n\n${table}\n\n\`\`\`c\na < b\n\`\`\``,
  );
  // Closing the store with the transaction still open would roll everything back.
  store.db.exec('COMMIT');
  store.close();
}

/**
 * Several chats can be in the pane at once; the one in front is the child without `inert`.
 * Locators that start here don't hit the same text in a chat behind it.
 */
const chat = () => page.locator('.chat-pane > :not([inert])');
const openStored = (title: string) => page.getByRole('navigation').getByText(title).first().click();
const newChat = () => page.locator('.new-tab').click();

test('3,000 rows: to the top, through a long output and back, with few of them drawn, while another chat streams', async () => {
  // Waiting for `.prose` makes sure that this answer has begun before the test turns to the other
  // chat.
  await page.getByRole('textbox').fill('Meanwhile !slow:100');
  await page.keyboard.press('Enter');
  await chat().locator('.prose').waitFor();
  await openStored('Long');
  await page.getByRole('main').getByText('Answer 1499').waitFor();
  const region = chat().locator('.transcript');
  // Polled, because the height settles some time after the last answer is visible. Over about
  // 3,000 messages it averages more than 110 pixels each.
  await expect.poll(() => region.evaluate((it) => it.scrollHeight)).toBeGreaterThan(340_000);
  await region.press('Home');
  await page.getByRole('button', { name: /big\.log/ }).click();
  // The output is revealed in pieces, one click at a time. Each piece must have arrived before the
  // next click; the fourth has to reach `line29999`, the last of the 30,000.
  for (const line of ['line07000', 'line14000', 'line20000', 'line29999']) {
    await region.getByRole('button', { name: '显示更多' }).click();
    await region.locator('pre', { hasText: line }).waitFor();
  }

  // Up through rows that were never measured: what is read moves by exactly what was scrolled.
  const jumps = await region.evaluate(async (scroller) => {
    // Waits for a number of animation frames, so that drawing and any correction of the scroll
    // position are done before something is measured.
    const frames = async (count: number) => {
      for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
    };
    scroller.scrollTop = scroller.scrollHeight / 2;
    await frames(3);
    const moved = [];
    for (let step = 0; step < 30; step++) {
      // The first unit whose top lies below the window's upper edge serves as the mark. The
      // element itself is kept: if it were taken out of the page during the step, its rectangle
      // would be all zeros and the step would count as a jump.
      const unit = [...scroller.querySelectorAll('.unit')].find((it) => it.getBoundingClientRect().top > 0) as Element;
      const before = unit.getBoundingClientRect().top;
      scroller.scrollTop -= 300;
      await frames(3);
      // Scrolling up by 300 should move the mark down by 300: from 120 to 420, say. Had a row
      // above it turned out 40 pixels taller than assumed, without correction, the mark would land
      // at 460 and the distance would be 340.
      moved.push(unit.getBoundingClientRect().top - before);
    }
    // Two pixels are allowed for rounding. The bad distances themselves are returned, so a failure
    // shows how far the text jumped.
    return moved.filter((distance) => Math.abs(distance - 300) > 2);
  });
  expect(jumps).toEqual([]);
  // Some 3,000 rows are stored, yet at most 80 may be in the page after all that scrolling.
  expect(await region.locator('.unit').count()).toBeLessThanOrEqual(80);
  await region.press('End');
  await page.getByRole('main').getByText('Answer 1499').waitFor();
});

test('nothing outside is asked before the click, and a file leaves its table standing', async () => {
  await openStored('Outside');
  // These waits come before the check of `requested`: an empty list proves something only once the
  // answer has been drawn.
  await chat().getByRole('cell').getByRole('button', { name: 'report.pdf' }).waitFor();
  await chat()
    .getByRole('button', { name: /host\\share/ })
    .waitFor();
  await chat().locator('.prose').hover();
  await chat().locator('.agent > .after button').click({ trial: true }); // It hangs below its unit, and can be reached.
  expect(requested).toEqual([]);
  await chat()
    .getByRole('button', { name: /pictures\.example/ })
    .click();
  // The list must hold exactly one address, query included: the click loads the picture once and
  // unchanged.
  await expect.poll(() => requested).toEqual(['https://pictures.example/a.png?secret']);
});

test('what is copied out of an answer has its structure, and nothing of the window’s look or buttons', async () => {
  await openStored('Outside');
  await chat().locator('.prose td button').waitFor();
  // Deliberately not awaited. The promise settles when the copy event fires, which the key press
  // further down causes; awaiting it here would wait forever. The listener sits on the window, so
  // it reads the clipboard data after handlers deeper in the page have set it.
  const copied = page.evaluate(
    () =>
      new Promise((resolve) => {
        addEventListener('copy', ({ clipboardData }) => resolve(clipboardData?.getData('text/html')), { once: true });
      }),
  );
  // The selection runs from the table to the end of the answer, which leaves out the picture and
  // the network path above it.
  await chat()
    .locator('.prose')
    .evaluate((answer) =>
      getSelection()?.setBaseAndExtent(answer.querySelector('table') as Element, 0, answer, answer.childNodes.length),
    );
  await page.keyboard.press('Control+c');
  // The file's button has become plain text in its cell, no class or style is left, and `<` is
  // escaped as `&#60;`.
  expect(await copied).toBe(
    '<table><thead><tr><th>File</th><th>Pages</th></tr></thead><tbody><tr><td>report.pdf</td><td>3</td></tr></tbody></table>' +
      '<pre><code>a &#60; b</code></pre>',
  );
});

test('dropped files, composed Chinese and a screenshot pasted just before Enter all arrive', async () => {
  await newChat();
  // File drags from the disk and input method composition are sent over the DevTools protocol, as
  // browser input and not as events made up inside the page.
  const browser = await page.context().newCDPSession(page);
  const data = {
    items: [],
    files: ['report.pdf', 'photos'].map((name) => join(user.home, name)),
    dragOperationsMask: 1,
  };
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop', x = 600) =>
    browser.send('Input.dispatchDragEvent', { type, x, y: 250, data });
  const hint = page.locator('.drop-overlay');
  // A layer over the whole window, which the drag enters first. It is removed in the middle of the
  // drag, so the element that was entered no longer exists when the pointer moves on.
  const vanishing = await chat()
    .locator('.chat')
    .evaluateHandle((it) => {
      const box = it.appendChild(document.createElement('div'));
      box.style = 'position: fixed; inset: 0; z-index: 9';
      return box;
    });
  for (const type of ['dragEnter', 'dragOver'] as const) await drag(type);
  await hint.waitFor();
  await vanishing.evaluate((it) => it.remove());
  // Two small moves over the chat, then one far to the left, outside it. The hint has to go even
  // though the element first entered has vanished.
  for (const x of [610, 611, 40]) await drag('dragOver', x);
  await hint.waitFor({ state: 'detached' });
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) await drag(type);
  await chat().locator('.chip', { hasText: 'photos' }).waitFor();
  // Enter is pressed while "nihao" is still being composed. It belongs to the composition and must
  // not send the message; the finished characters are inserted afterwards.
  await browser.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 });
  await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await browser.send('Input.insertText', { text: '你好' });
  // Paste and Enter are dispatched in one go, with no pause in which the picture could be read.
  // The message still has to wait for it.
  await page.getByRole('textbox').evaluate((field, png) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([Uint8Array.fromBase64(png)], 'image.png', { type: 'image/png' }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  }, PNG);

  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true, timeout: 5000 });
  // The newest user message comes first, and `get` takes that row alone.
  const prompt = () => db.prepare(`SELECT content FROM messages WHERE role = 'user' ORDER BY id DESC`).get()?.content;
  // The `s` flag lets the dots run across line breaks. The file, the typed words and the folder
  // must stand in this order.
  await expect.poll(prompt).toMatch(/report\.pdf.*你好.*photos/s);
  expect(await readdir(join(user.home, 'images'))).toHaveLength(1);
});

test('among twenty chats a running one is found by typing, closed, and has gone on when it is opened again', async () => {
  await newChat();
  await page.getByRole('textbox').fill('Needle !slow:100');
  await page.keyboard.press('Enter');
  await chat().locator('.prose').waitFor();
  // Fifteen more tabs, each with an unsent draft, push the running chat out of the foreground. It
  // is then searched in lower case, though its title has a capital N.
  for (let n = 0; n < 15; n++) {
    await newChat();
    await page.getByRole('textbox').fill(`draft ${n}`);
  }
  await page.locator('.tabbar > .btn').click();
  await page.keyboard.type('needle');
  await page.keyboard.press('Enter');
  // The text at the moment of closing. Only a longer one later shows that the answer went on
  // without a tab.
  const before = await chat().locator('.prose').innerText();

  await page.keyboard.press('Control+w');
  await page.getByRole('button', { name: '关闭，让它在后台跑完' }).click();
  await page.getByRole('tab', { name: /Needle/ }).waitFor({ state: 'detached' });
  await openStored('Needle');
  await expect.poll(async () => (await chat().locator('.prose').innerText()).length).toBeGreaterThan(before.length);
  // The stop button proves that the answer is still running, and that the growth was not just a
  // finished text being loaded.
  await chat().getByRole('button', { name: '停止' }).waitFor();
});
