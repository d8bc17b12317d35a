/*
 * Runs the application against an engine elsewhere, reached over HTTP through a line that the
 * tests can cut and mend. The setup starts a practice model, writes the far engine's
 * configuration, starts that engine and puts the line in front of it. The tests work in the window
 * and check the outcome in the far store by SQL. They depend on their order: the first makes the
 * connection, and later ones use the chats, the settings and the restarted application that
 * earlier ones leave behind.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { root } from '../scripts/build.ts';
import { type Application, createUser, reload } from './application.ts';
import { FAR_KEY, farHost, openSlowLine, startFarEngine } from './far-engine.ts';

let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let page: Page;
let farHome: string;
let line: Awaited<ReturnType<typeof openSlowLine>>;
/**
 * What has to be ended after the tests. Each starter adds its own entry, as does the server inside
 * the first test.
 */
const ends: (() => unknown)[] = [];

beforeAll(async () => {
  user = await createUser();
  // Port 0 lets the system choose a free port; the first thing the server prints is taken as its
  // address.
  const model = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  ends.push(() => model.kill());
  const address = String(await once(model.stdout, 'data')).trim();
  farHome = join(dirname(user.home), 'far');
  mkdirSync(farHome);
  // Three models at one address. Their answers name the model ("This is second, the"), which is
  // how a test sees which one was asked.
  writeFileSync(
    join(farHome, 'config.yaml'),
    `model: {provider: custom, default: practice, base_url: "${address}"}
custom_providers:
  - {name: Second, model: second, base_url: "${address}"}
  - {name: Third, model: third, base_url: "${address}"}
`,
  );
  const engine = await startFarEngine(farHome);
  // The application is given the line's address, not the engine's, so that cutting the line looks
  // like a lost network while the engine keeps working.
  line = await openSlowLine(engine.port);
  ends.push(engine.stop, line.close);
  app = await user.start();
  page = app.page;
});
afterAll(async () => {
  for (const end of ends) end();
  await user.remove();
});

/**
 * `page` as a default is read at each call, so these helpers follow when a test restarts the
 * application and assigns a new page. `exact` has no effect on a regular expression.
 */
const button = (name: string | RegExp, within: Page | Locator = page) =>
  within.getByRole('button', { name, exact: true });
const shown = (selector: string) => page.locator(selector).filter({ visible: true });
/**
 * Leaves out invisible matches and those inside a `.hide` element, so that the counts in the tests
 * are of what the user can see.
 */
const text = (words: string | RegExp) =>
  page.getByText(words).filter({ visible: true }).and(page.locator(':not(.hide *)'));
const sidebarRow = (words: string) => page.getByRole('navigation').getByRole('listitem').filter({ hasText: words });

/**
 * Opens a connection for each call and closes it on return. It waits up to ten seconds for a lock,
 * because the engine is using the same store. Statements that change something go through `all`
 * too and give an empty list.
 */
function farSql(sql: string) {
  using db = new DatabaseSync(join(farHome, 'state.db'), { timeout: 10_000 });
  return db.prepare(sql).all();
}

async function connectTo(url: string, key: string) {
  await page.getByLabel('服务器').fill(url);
  await page.locator('input[type=password]').fill(key);
  await page.keyboard.press('Enter');
}

async function say(words: string) {
  await shown('textarea').fill(words);
  await page.keyboard.press('Enter');
}

async function inMenuOf(words: string, entry: string) {
  await sidebarRow(words).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry }).click();
}

test('the Welcome screen says what is wrong with an address, and connects to an engine', async () => {
  // Replies to any request with a successful page. A server that merely responds must not pass for
  // an engine.
  const yesMan = createServer((_request, response) => response.end('<h1>It works</h1>')).listen(0, farHost.address);
  await once(yesMan, 'listening');
  ends.push(() => yesMan.close());

  await button('开始使用').waitFor();
  await button(/连接.*Quorvel/).click();
  await connectTo(`http://${farHost.name}:${(yesMan.address() as AddressInfo).port}`, FAR_KEY);
  await text('但它不是 Quorvel').waitFor();
  await connectTo(line.url, 'wrong');
  await text('拒绝了这个 API 密钥').waitFor();
  // Two failed attempts must leave the saved connection as it was.
  expect((await page.evaluate(() => ostrelAPI.getConnectionConfig())).mode).toBe('local');

  // The address is given with `/v1` here; the next test saves it without.
  await connectTo(`${line.url}/v1`, FAR_KEY);
  await say('Roses need pruning');
  await text('This is practice, the').waitFor();
  await sidebarRow('Roses').waitFor();
  const status = await page.evaluate(() => ostrelAPI.dashboardStatus());
  expect(status.running).toBe(true);
  expect(JSON.stringify(status)).not.toContain(FAR_KEY);
});

test('the engine stays connected when "/v1" is dropped from its address', async () => {
  await page.keyboard.press('Control+,');
  const dialog = page.getByRole('dialog');
  await dialog.getByText('连接', { exact: true }).click();
  await dialog.getByLabel('远程地址').fill(line.url);
  await button('保存', dialog).first().click();
  await text('连接已保存').waitFor();
  // Only the address was typed again. The unchanged key length shows that the saved key was kept,
  // without the key itself reaching the page.
  const config = { remoteUrl: line.url, apiKeyLength: FAR_KEY.length };
  expect(await page.evaluate(() => ostrelAPI.getConnectionConfig())).toMatchObject(config);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await say('And weeds?');
  // Two, since the answer from the first test stands in the same chat.
  await expect.poll(() => text('This is practice, the').count()).toBe(2);
});

test('a chat takes another model; the default needs the dashboard', async () => {
  await shown('.model-trigger').click();
  await text('把聊天传输方式设为').waitFor();
  // This choice holds for the open chat. The default is changed further down, after the transport
  // has been set to the dashboard.
  await page.locator('.model-list .row', { hasText: 'second' }).getByRole('button').click();
  await say('And tulips?');
  await text('This is second, the').waitFor();

  await page.keyboard.press('Control+,');
  await page.getByRole('dialog').getByText('连接', { exact: true }).click();
  await page.getByRole('dialog').getByText('Dashboard', { exact: true }).click();
  await button('保存', page.getByRole('dialog')).first().click();
  await expect
    .poll(() => page.evaluate(() => ostrelAPI.getConnectionConfig()))
    .toMatchObject({ remoteChatTransport: 'dashboard' });
  await text('连接已保存').waitFor(); // closed before that, the settings would say it in a toast of their own
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+n');
  await shown('.model-trigger').click();
  await page.locator('.model-list .row', { hasText: 'third' }).getByRole('button', { name: '默认模型' }).click();
  await page.locator('.toast.ok').waitFor();
  // The default is looked up in the far engine's own configuration, which is where it has to be
  // changed.
  expect(readFileSync(join(farHome, 'config.yaml'), 'utf8')).toMatch(/default: third/);
  // The found word comes between `<<` and `>>`; the title is the chat's first message.
  expect(await page.evaluate(() => ostrelAPI.searchSessions('tulips'))).toMatchObject([
    { title: 'Roses need pruning', snippet: expect.stringContaining('<<tulips>>') },
  ]);
  // Puts both transports back, so that the following tests don't run over the dashboard.
  await page.evaluate(() => ostrelAPI.setConnectionChatTransports('auto', 'auto'));
});

test('an answer that the line was cut in, or that the user spoke into, comes whole, once', async () => {
  await page.keyboard.press('Control+n');
  await say('Counting !slow:7');
  // The line may be cut only after the engine has stored the prompt. Cut earlier, the test would
  // be about a message that never arrived.
  await expect.poll(() => farSql(`SELECT 1 FROM messages WHERE content LIKE 'Counting%'`)).toHaveLength(1);
  line.cut();
  await text('连接已中断').waitFor();
  line.mend();
  await text('1 2 3 4 5 6 7').waitFor();
  await text('连接已中断').waitFor({ state: 'detached' });
  await say('Still there?');
  await text(/This is \w+, the/).waitFor();
  // Once in the window and once in the store: picking up the answer again must neither draw it
  // twice nor send the prompt twice.
  expect(await text('1 2 3 4 5 6 7').count()).toBe(1);
  expect(farSql(`SELECT 1 FROM messages WHERE content LIKE 'Counting%'`)).toHaveLength(1);

  await say('Until you say so !hold');
  await text('仍在处理').waitFor(); // By then the engine has begun, and takes a word.
  // Sent into the answer that is being held. The engine takes it up within that answer, so
  // "Working." may appear just once.
  await say('Now');
  await text(/You wrote:\s*Now/).waitFor();
  await text('Working.').waitFor();
  expect(await text('Working.').count()).toBe(1);
});

test('an answer that came while nobody listened here appears in the open chat', async () => {
  // Writes to the far store directly, as if another client had spoken to the engine. The words are
  // put into the SQL as they are, so they can't contain a single quote.
  const add = (role: string, content: string) =>
    farSql(
      `INSERT INTO messages (session_id, role, content, timestamp) VALUES ('left', '${role}', '${content}', unixepoch())`,
    );
  farSql(
    "INSERT INTO sessions (id, source, title, started_at, message_count) VALUES ('left', 'desktop', 'Left', unixepoch(), 1)",
  );
  add('user', 'Is it ready?');
  // The session was made without the window's knowledge; reloading brings it into the sidebar.
  await reload(page);
  await sidebarRow('Left').click();
  await text('没有记录到回复').waitFor();
  add('assistant', 'It is.');
  async function answers() {
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange'))); // else it takes a minute
    return text('It is.').count();
  }
  await expect.poll(answers).toBe(1);
  expect(await text('没有记录到回复').count()).toBe(0);

  await page.keyboard.press('Control+w');
  await text('It is.').waitFor({ state: 'detached' });
  // The messages go first, as they refer to the session by its id. The sidebar still shows the
  // row, and opening it has to say that the session is gone.
  for (const [table, id] of [
    ['messages', 'session_id'],
    ['sessions', 'id'],
  ])
    farSql(`DELETE FROM ${table} WHERE ${id} = 'left'`);
  await sidebarRow('Left').click();
  await text('引擎中已没有此会话').waitFor();
});

test('what the engine asked is asked again after a quit; what was never heard can be stopped', async () => {
  await button(/^新建聊天/).click();
  await say('Clean up !approve');
  await button('批准').waitFor();
  await app.quit();
  // Both variables are assigned anew, because the helpers and `afterAll` work with whatever they
  // hold.
  app = await user.start();
  page = app.page;
  await sidebarRow('Clean up').click();
  await button('批准').click();
  await text('The folder is gone.').waitFor();

  await button(/^新建聊天/).click();
  await say('Unheard !approve');
  // Two, because the command of "Clean up" is in the store already. The second row shows that the
  // engine has asked again.
  await expect.poll(() => farSql("SELECT 1 FROM messages WHERE tool_calls LIKE '%rm -r build%'").length).toBe(2);
  line.cut();
  await page.waitForTimeout(1000);
  line.mend();
  await text('任务可能在等待').waitFor();
  // The question was lost with the line, so there is nothing to approve. The chat can only say
  // that the task may be waiting.
  expect(await button('批准').count()).toBe(0);

  await app.quit();
  app = await user.start();
  page = app.page;
  await sidebarRow('Unheard').click();
  await text('任务可能在等待').waitFor();
  await button('停止').click();
  await text('任务可能在等待').waitFor({ state: 'detached' });
  await button('停止').waitFor({ state: 'detached' });
  // After the stop the chat must take a new message and answer it.
  await say('Go on !think');
  await text('Done thinking.').waitFor();
});

test('conversations are found, renamed and deleted there; a doubtful deletion is not repeated', async () => {
  const [found] = await page.evaluate(() => ostrelAPI.searchSessions('TULIPS'));
  // Searching in capitals finds the word, and the snippet keeps it as it was written.
  expect(found?.snippet).toBe('And <<tulips>>?');
  await inMenuOf('Roses', '重命名');
  await page.keyboard.type('Garden');
  await page.keyboard.press('Enter');
  // The id is the one found before, so the session was renamed in place.
  await expect.poll(() => farSql(`SELECT id FROM sessions WHERE title = 'Garden'`)).toEqual([{ id: found?.sessionId }]);

  const dialog = page.getByRole('alertdialog').or(page.getByRole('dialog'));
  const confirm = () => button('删除', dialog).click();
  await inMenuOf('Garden', '删除');
  // A trial click waits until the button could be pressed but doesn't press it. By then the dialog
  // has settled what it would delete, and the change below comes after that.
  await button('删除', dialog).click({ trial: true });
  // The session now counts one message more than the user was shown. The first confirmation has to
  // be refused with a notice; the second, given in view of it, deletes.
  farSql(`UPDATE sessions SET message_count = message_count + 1 WHERE title = 'Garden'`);
  await confirm();
  await dialog.getByText('范围变了').waitFor();
  await confirm();
  await dialog.waitFor({ state: 'detached' });
  await sidebarRow('Garden').waitFor({ state: 'detached' });
  expect(farSql(`SELECT 1 FROM sessions WHERE title = 'Garden'`)).toEqual([]);

  const [{ id }] = farSql('SELECT id FROM sessions') as [{ id: string }];
  await inMenuOf('Counting', '删除');
  // The line breaks just after the request that carries out the deletion has gone through. The
  // application can't know whether it took effect.
  line.cutAfter(/"phase":"commit"/);
  await confirm();
  await dialog.getByText('没能核实删除的结果').waitFor();
  line.mend();
  // Even with the line mended, another deletion of this session is refused at the preview, as the
  // outcome of the first is unknown.
  await expect(page.evaluate((it) => ostrelAPI.previewSessionDeletion([it]), id)).rejects.toThrow('result-unknown');
  expect(app.output()).not.toContain(FAR_KEY);
});
