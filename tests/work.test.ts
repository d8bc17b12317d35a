/*
 * Goes through the pages for work, namely schedules, board and messengers, with the application's
 * buttons on one side and the engine's command line and files on the other. A local model server
 * answers the prompts. All tests share one user and build on what earlier ones left, such as jobs,
 * tasks and messenger accounts, so their order matters. The application is quit and started again
 * in between; the helpers read the app variable at each call and so follow it. The last two tests
 * switch to other profiles and engines and expect the earlier state to be there for comparison.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { promisify } from 'node:util';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { root } from '../scripts/build.ts';
import { withoutMarkdown } from '../src/shared/markdown.ts';
import { type Application, createUser, reload } from './application.ts';
import { FAR_KEY, startFarEngine } from './far-engine.ts';

/**
 * Polls every 300 milliseconds, for checks that read files or ask the engine.
 */
const SOON = { interval: 300 };
let user: Awaited<ReturnType<typeof createUser>>;
let app: Application;
let model: ChildProcess;
let settings: string;

async function start() {
  app = await user.start();
}

beforeAll(async () => {
  user = await createUser();
  // Port 0 lets the system choose a free one.
  const server = spawn(process.execPath, [join(root, 'peers/model/server.ts'), '--port', '0']);
  model = server;
  // The server's first output is its address, so waiting for it also means waiting until the
  // server is up. The text is kept because the far engine later gets the same settings.
  settings = `model: {provider: custom, default: practice, base_url: "${String(await once(server.stdout, 'data')).trim()}"}\n`;
  await mkdir(user.home, { recursive: true });
  await writeFile(join(user.home, 'config.yaml'), settings);
  await writeFile(join(user.home, '.env'), 'OSTREL_STANDIN=tick=1,qr=3\n');
  await start();
  await press('开始使用');
  await press('安装 Quorvel');
  await shown('textarea').waitFor();
  // Up to here the labels are Chinese. The language is switched once, and the tests below look for
  // English ones.
  await app.page.getByRole('button', { name: /^管理/ }).click();
  await app.page.getByRole('menuitem', { name: '设置' }).click();
  await press('语言');
  await app.page.getByRole('combobox').selectOption('en');
  await app.page.getByRole('heading', { name: 'Settings' }).waitFor();
  await app.page.keyboard.press('Escape');
});
afterAll(async () => {
  model.kill();
  await user.remove();
});

/**
 * Looks in the whole page but leaves out hidden elements, which may belong to a page that isn't in
 * front.
 */
const shown = (selector: string) => app.page.locator(selector).filter({ visible: true });
/**
 * The name must match in full, so that Start doesn't also press Start gateway. Where several rows
 * have the same button, pass the row.
 */
const press = (name: string, within: Page | Locator = app.page) =>
  within.getByRole('button', { name, exact: true }).click();
/**
 * One visible match is enough, however often the text occurs.
 */
const sees = (text: string | RegExp, within: Page | Locator = app.page) =>
  within.getByText(text).filter({ visible: true }).first().waitFor();
const dialog = () => app.page.getByRole('dialog');
/**
 * Reads the file afresh at each call and fails if it isn't there yet.
 */
const stored = async (file: string) => JSON.parse(await readFile(join(user.home, file), 'utf8'));

/** The installed engine's command line, as the user has it in a terminal. */
async function ostrel(...words: string[]): Promise<string> {
  const command = ['-B', join(user.home, 'ostrel-agent/ostrel'), ...words];
  const { stdout } = await promisify(execFile)('/usr/bin/python3', command, {
    env: { ...process.env, OSTREL_HOME: user.home },
  });
  return stdout.trim();
}

test('jobs: made in the page, changed from outside, failed, begun elsewhere, and run while the application is closed', async () => {
  await press('Schedules');
  await press('New task');
  // Looks like an option on purpose: it must be stored as the prompt.
  await dialog().getByLabel('What to do').fill('--count-the-stock');
  await app.page.keyboard.press('Control+n'); // would leave the page behind the dialog
  await app.page.keyboard.press('Escape');
  // Escape on a form with input asks first, and going on must leave the prompt in place for the
  // check further down.
  await press('Keep editing');
  await dialog().getByLabel('Frequency').selectOption('weekly');
  await press('Create task');
  await sees('Every Monday at 09:00');
  const [job] = (await stored('cron/jobs.json')).jobs;
  expect(job).toMatchObject({ prompt: '--count-the-stock', model: 'practice', deliver: 'local' });

  // Changed behind the page's back, to a model that refuses. The first run below therefore fails,
  // and the second works after the change of model.
  await ostrel('cron', 'edit', job.id, '--name=Stock', '--provider=custom', '--model=practice-refuses');
  await shown('.job').getByText('Stock', { exact: true }).click();
  await press('Run now');
  await sees('Last run failed');
  await press('Use current model');
  await press('Change model');
  await dialog().waitFor({ state: 'detached' });
  await press('Run now');
  await sees('The task has run.');
  await press('Last result');
  await shown('.chat').getByText('--count-the-stock').first().waitFor();
  await press('Schedules');

  // The new job's id is the last word that the command prints.
  const endless = (await ostrel('cron', 'create', '--name=Endless', '0 0 1 1 *', '!stuck')).split(' ').at(-1) ?? '';
  // Not awaited, as this run never ends by itself. The catch is attached at once, because the
  // process is killed below and its rejection would otherwise go unhandled.
  const first = ostrel('cron', 'run', endless).catch(() => 'killed');
  // Jobs stay in the order in which they were made: the first is index 0, this one 1 and the spare
  // one 2.
  const execution = async () => (await stored('cron/jobs.json')).jobs[1].latest_execution;
  await expect.poll(execution, SOON).toMatchObject({ status: 'running' });
  const row = shown('.job').filter({ hasText: 'Endless' });
  await row.getByText('Endless').click();
  await sees(/^Running$/, row); // though nobody began it here
  await row.locator('button[aria-busy=true]', { hasText: 'Run now' }).waitFor();
  // Ends the run from outside; the page has to notice and explain it without being told.
  process.kill((await execution()).pid);
  await first;
  await sees('Last run failed: the engine or this computer was stopped before the task was done.', row);
  await row.getByText(/^Running$/).waitFor({ state: 'detached' });

  await app.page.evaluate(() => ostrelAPI.stopGateway());
  await press('Start gateway');
  await app.page.getByText('The gateway is stopped').waitFor({ state: 'detached' });
  // The pressed button disappears with the message, so the focus has to land on a job instead of
  // getting lost.
  await shown('.job .hit:focus').waitFor();
  await ostrel('cron', 'create', '--name=Spare', '0 0 1 1 *', '!stuck');
  await press('Refresh');
  const spare = shown('.job').filter({ hasText: 'Spare' });
  await spare.getByText('Spare').click();
  await press('Run now', spare);
  await expect
    .poll(async () => (await stored('cron/jobs.json')).jobs[2].latest_execution?.status, SOON)
    .toBe('running');
  const { pid } = (await stored('cron/jobs.json')).jobs[2].latest_execution;
  await press('Pause', spare);
  await sees('Paused', spare);
  // Signal 0 only asks whether the process exists, and throws if it doesn't. Pausing stops future
  // runs, not the one in progress.
  process.kill(pid, 0); // it goes on
  await press('Delete', spare);
  await press('Delete', app.page.getByRole('alertdialog'));
  await spare.waitFor({ state: 'detached' });
  // Deleting, unlike pausing, must also end the run: the process can't be found any more.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  await shown('.job .hit:focus').waitFor();
  await app.quit();
  // Due at once: the test doesn't wait for a minute to end.
  const store = await stored('cron/jobs.json');
  // Changed only after the application has quit, so nothing of it can write over the edit.
  store.jobs[0].next_run_at = new Date().toISOString();
  await writeFile(join(user.home, 'cron/jobs.json'), JSON.stringify(store));
  // Two runs were started from the page, the refused one included, and this one makes three. It
  // has to happen with no application open.
  await expect.poll(async () => (await stored('cron/jobs.json')).jobs[0].repeat.completed, SOON).toBe(3);
  const { session_id } = (await stored('cron/jobs.json')).jobs[0].latest_execution;
  await start();
  await shown('textarea').waitFor();
  // The run made while the application was closed can be read afterwards: the prompt and its
  // answer.
  expect(await app.page.evaluate((id) => ostrelAPI.getSessionMessages(id), session_id)).toHaveLength(2);
});

// The second task never finishes by itself, which leaves a worker to kill and a card to move
// about. The first one is worked off and supplies the result to read.
test('tasks: worked off, reclaimed from a killed worker, dragged, and refused when the board was out of date', async () => {
  const column = (name: string) => app.page.getByRole('region', { name, exact: true });
  const card = (title: string) => shown('.board-task').filter({ hasText: title });
  async function inMenuOf(title: string, entry: string) {
    await press('Options', card(title));
    await app.page.getByRole('menuitem', { name: entry }).click();
  }

  await press('Board');
  for (const title of ['-v-is-no-option', '!stuck']) {
    await press('New task');
    await dialog().getByLabel('Title').fill(title);
    await press('Create task');
    await sees(title, column('Ready'));
  }
  await press('Dispatch');
  await sees('-v-is-no-option', column('Done'));
  const [done, stuck] = (await stored('kanban.json')).tasks;
  // Card and detail show the result as plain text, so its Markdown is removed before comparing,
  // and 20 characters are enough to know it by.
  const result = withoutMarkdown(done.result).slice(0, 20);
  await sees(result, card(done.title));
  await press(done.title);
  await sees(result, shown('.board-detail'));
  await app.page.getByLabel('Add a comment').fill('Half a comment');
  await app.page.keyboard.press('Escape');
  // Escape and then Enter must not cost the unfinished comment: the panel is still open with the
  // text in it. A further Escape follows once that is checked.
  await app.page.keyboard.press('Enter');
  expect(await app.page.getByLabel('Add a comment').inputValue()).toBe('Half a comment');
  await sees('Events (3)');
  await app.page.keyboard.press('Escape');

  // The worker dies without a word, so the board still counts the task as taken until it is
  // reclaimed.
  process.kill(stuck.worker.pid, 'SIGKILL');
  await press('!stuck');
  await press('Reclaim', shown('.board-detail'));
  await sees('!stuck', column('Ready'));
  await shown('.board-detail').getByRole('button', { name: 'Reclaim' }).waitFor({ state: 'detached' });
  await shown('.board-detail:focus').waitFor(); // the button has gone
  await app.page.keyboard.press('Escape');
  await shown('.board-detail').waitFor({ state: 'detached' });
  await column('Scheduled').scrollIntoViewIfNeeded();
  // The card itself has to be the draggable element, not something inside it.
  await card('!stuck').and(shown('[draggable=true]')).hover();
  await app.page.mouse.down();
  // There is no box for an element that isn't shown, and the zeros then stand in for it.
  const { x = 0, y = 0 } = (await column('Scheduled').boundingBox()) ?? {};
  // A browser starts a drag after some movement, so the way is cut into eight moves. For a column
  // at 400 and 100, the card is dropped at 430 and 160.
  await app.page.mouse.move(x + 30, y + 60, { steps: 8 });
  await app.page.mouse.up();
  await sees('!stuck', column('Scheduled'));
  // The same move by keyboard, one column to the right and so back to Ready.
  await card('!stuck').locator('.hit').press('Alt+ArrowRight');
  await sees('!stuck', column('Ready'));

  await inMenuOf('!stuck', 'Block');
  // Archived while the dialog is open, so the page acts on an outdated board. The engine's refusal
  // has to be shown, and the card has to go.
  await ostrel('kanban', 'archive', stuck.id);
  await press('Block', dialog());
  await sees('Cannot block a task that is archived.');
  await card('!stuck').waitFor({ state: 'detached' });
});

async function openGateway() {
  await app.page.getByRole('button', { name: /^Management/ }).click();
  await app.page.getByRole('menuitem', { name: 'Gateway', exact: true }).click();
}

/**
 * Finds a messenger by the text in its row, to press a button or read a state there and not in a
 * neighbour's.
 */
const row = (name: string) => shown('.messaging-list > li').filter({ hasText: name });

test('messengers: a sign-in by code, and a stranger who is kept out, let in, and put out again', async () => {
  // True while a sign-in helper for this user runs. pgrep ends with an error when it finds
  // nothing, which is why the rejection means false.
  const runners = () =>
    promisify(execFile)('pgrep', ['-f', `qr_runner.py ${user.home}`]).then(
      () => true,
      () => false,
    );
  function turns() {
    // Waits up to ten seconds for a lock, because the gateway may be writing to the same database.
    using db = new DatabaseSync(join(user.home, 'state.db'), { timeout: 10_000 });
    return db
      .prepare(
        "SELECT 1 FROM messages m JOIN sessions s ON s.id = m.session_id WHERE source = 'weixin' AND role = 'user'",
      )
      .all().length;
  }

  await app.page.evaluate(() => ostrelAPI.stopGateway());
  await openGateway();
  await press('Start');
  await sees(/^Running$/);
  await press('Scan to sign in');
  await dialog().getByAltText('Weixin sign-in QR code').waitFor();
  expect(await runners()).toBe(true);
  await press('Cancel');
  // Cancelling has to end the helper process too, not just close the dialog.
  await expect.poll(runners, SOON).toBe(false);

  await press('Scan to sign in');
  // Matches a remaining time from 100 to 129 seconds, such as (120s).
  await sees(/\(1[0-2]\ds\)/); // the renewed code
  await ostrel('scan');
  await sees('Scan confirmed');
  await press('Done');
  await sees(/^Connected$/, row('Weixin'));

  // The reply to a stranger ends with the pairing code, which has eight characters.
  const code = (await ostrel('message', 'weixin', 'li', 'Hello', '--name=Li Ming')).slice(-8);
  // The stranger got a code, but the message made no turn in any chat.
  expect(turns()).toBe(0);
  await press('Pairing approval');
  await sees('Li Ming');
  await dialog().getByLabel('Pairing code').fill('WRONG234');
  await press('Approve');
  await sees('invalid or expired');
  // Typed in small letters and with spaces around it, the code must still be accepted.
  await dialog().getByLabel('Pairing code').fill(` ${code.toLowerCase()} `);
  await press('Approve');
  await sees('Approved contacts (1)');
  expect(await ostrel('message', 'weixin', 'li', 'Hello')).not.toContain('pairing code');
  await press('Revoke');
  await sees('Approved contacts (0)');
  const next = (await ostrel('message', 'weixin', 'li', 'Hello')).slice(-8);
  // Three messages were sent, but just the middle one, between approval and revocation, became a
  // turn.
  expect(turns()).toBe(1);
  await app.page.keyboard.press('Escape');

  const approve = (typed: string) => app.page.evaluate((it) => ostrelAPI.approvePairing('weixin', it), typed);
  // Five wrong codes use up the attempts, so even the valid one is refused next. The wrong code
  // looks like an option and must still count as a code.
  for (let wrong = 0; wrong < 5; wrong++) await approve('--profile');
  expect(await approve(next)).toEqual({ ok: false, error: 'locked-out' });

  await press('Configure', row('Email'));
  await dialog().getByLabel('Address').fill('agent@example.org');
  await press('Save');
  await sees('Still missing: Password, IMAP host, SMTP host');

  await press('Configure', row('Telegram'));
  await dialog().getByLabel('Bot token').fill('refused');
  await dialog().getByLabel('Terminal').click();
  await press('Enable anyway');
  await press('Save');
  await sees('Telegram refused the credential.');
  // The s flag lets the dot cross line breaks, as the tool's name stands somewhere below the
  // platform's.
  expect(await readFile(join(user.home, 'config.yaml'), 'utf8')).toMatch(/telegram:.*terminal/s);
});

test('a saved messenger answers, its contact gets a task’s result, and it is back after the computer went down', async () => {
  await app.page.evaluate(() => ostrelAPI.stopGateway());
  await expect.poll(() => row('Weixin').innerText(), SOON).toContain('Start the gateway to connect.');
  // The gateway is stopped here, and nothing starts it by hand: saving the token has to be enough
  // to connect.
  await press('Configure', row('Discord'));
  await dialog().getByLabel('Bot token').fill('any');
  await press('Save');
  await sees(/^Connected$/, row('Discord'));
  const code = (await ostrel('message', 'discord', 'ada', 'Hello', '--name=Ada')).slice(-8);
  await app.page.evaluate((it) => ostrelAPI.approvePairing('discord', it), code);

  await ostrel('message', 'discord', 'ada', 'Said on the phone');
  await app.page.keyboard.press('Control+k');
  await press('Messaging channels', dialog());
  await dialog().getByText('Said on the phone').click();
  await sees('Said on the phone', app.page.getByRole('main'));
  await ostrel('message', 'discord', 'ada', 'Said later');
  // The chat is already open, so the later message has to appear without opening it again.
  await sees('Said later', app.page.getByRole('main'));

  await press('Schedules');
  await press('New task');
  await dialog().getByLabel('What to do').fill('Report');
  await dialog().getByLabel('Deliver to').selectOption('discord');
  await dialog().getByLabel('Recipient').selectOption('Ada');
  await press('Create task');
  await dialog().waitFor({ state: 'detached' });
  // The newest job stands last.
  const { id } = (await stored('cron/jobs.json')).jobs.at(-1);
  expect(await app.page.evaluate((job) => ostrelAPI.triggerCronJob(job), id)).toEqual({ success: true });
  // The log proves the delivery itself, beyond the success that the call reported.
  expect(await readFile(join(user.home, 'logs/gateway.log'), 'utf8')).toMatch(/sent to discord:ada: .*Report/);
  await shown('.job').getByText('Report', { exact: true }).click();
  await expect.poll(() => shown('.job').getByLabel('Recipient').inputValue(), SOON).toBe('ada');
  // Removed because a later test counts the jobs of this engine and expects two.
  await app.page.evaluate((job) => ostrelAPI.removeCronJob(job), id);

  const isRunning = () => app.page.evaluate(() => ostrelAPI.gatewayStatus());
  await expect.poll(isRunning, SOON).toBe(true);
  // Stands for the computer going down: the gateway is killed instead of being stopped through the
  // application.
  process.kill((await stored('gateway.pid')).pid);
  await expect.poll(isRunning, SOON).toBe(false); // Quorvel sees it go, and ends only then
  await app.quit();
  await start();
  // It was running when it died, so the next start has to bring it back unasked.
  await expect.poll(isRunning, SOON).toBe(true);

  const settingsNow = () => readFile(join(user.home, '.env'), 'utf8');
  await app.page.evaluate(() => ostrelAPI.setEnv('DISCORD_ALLOWED_USERS', 'bob, eve'));
  await press('Schedules');
  await press('New task');
  // Far too long to be accepted. The refusal must leave things as they were, although bob was
  // chosen as the recipient.
  await dialog().getByLabel('What to do').fill('x'.repeat(200_000));
  await dialog().getByLabel('Deliver to').selectOption('discord');
  await dialog().getByLabel('Recipient').selectOption('bob');
  await press('Create task');
  await sees(/too long/);
  expect(await settingsNow()).toMatch(/HOME_CHANNEL=.?ada/); // the other jobs' results still go there
  await app.page.keyboard.press('Escape');
  await press('Discard');

  await openGateway();
  await press('Pairing approval', row('Discord'));
  await press('Revoke');
  // A contact who is put out must not go on receiving results, so the home channel goes with the
  // approval. The pattern allows for one quotation mark before the name.
  await expect.poll(settingsNow, SOON).not.toMatch(/HOME_CHANNEL=.?ada/);
  await app.page.keyboard.press('Escape');

  await app.page.evaluate(() => ostrelAPI.setEnv('DISCORD_HOME_CHANNEL', 'bob'));
  await press('Configure', row('Discord'));
  // The same rule by another way: bob is no longer on the list of allowed users, so he can't stay
  // the home channel.
  await dialog().getByLabel('Allowed users').fill('eve');
  await press('Save');
  await expect.poll(settingsNow, SOON).not.toMatch(/HOME_CHANNEL=.?bob/);
  await dialog().waitFor({ state: 'detached' });
});

test('another profile and another engine show nothing of the one before', async () => {
  await ostrel('profile', 'create', 'second');
  // The profile was made on the command line, and the reload lets the page learn of it.
  await reload(app.page);
  // Visits the three pages first, so that they hold something. Otherwise finding nothing of it
  // after the switch would prove little.
  await press('Board');
  await sees('-v-is-no-option');
  await press('Schedules');
  await sees('Endless');
  await openGateway();
  await sees('Telegram refused the credential.');
  await app.page.getByRole('button', { name: /^Management/ }).click();
  await app.page.getByRole('menuitem', { name: /second/ }).click();
  // Counts hidden matches as well, so leftovers in a page that isn't in front fail too.
  await expect.poll(() => app.page.getByText(/Telegram refused|Endless|-v-is-no-option/).count(), SOON).toBe(0);
  await press('Schedules');
  await sees('No scheduled tasks yet');
  await app.page.getByRole('button', { name: /^Management/ }).click();
  await app.page.getByRole('menuitem', { name: /default/i }).click();
  await press('Schedules');
  await sees('Endless');

  const farHome = join(user.home, '../far');
  await mkdir(farHome);
  await writeFile(join(farHome, 'config.yaml'), settings);
  const far = await startFarEngine(farHome);
  try {
    await app.page.evaluate(([url = '', key]) => ostrelAPI.setConnectionConfig('remote', url, key), [far.url, FAR_KEY]);
    await press('Create your first task');
    await dialog().getByLabel('What to do').fill('Far away');
    await press('Create task');
    await shown('.job').getByText('Far away').click();
    await press('Pause');
    await sees('Paused');
    // The far engine has exactly one job, with its own default model and paused, while the local
    // list stays at two.
    expect((await stored('../far/cron/jobs.json')).jobs).toMatchObject([{ model: 'practice', enabled: false }]);
    expect((await stored('cron/jobs.json')).jobs).toHaveLength(2);
    await press('Board');
    // Neither tasks nor messengers of the local engine may remain in the document, hidden ones
    // included.
    expect(await app.page.locator('.board-task, .messaging-list').count()).toBe(0);
  } finally {
    // In a finally block, because a failing check would otherwise leave the engine running.
    far.stop();
  }
});

test('platforms by the engine’s own route: the same record, and a change that the engine stores', async () => {
  // Goes back to the local engine, whose answer is kept for comparison with the remote route.
  await app.page.evaluate(() => ostrelAPI.setConnectionConfig('local', '', ''));
  const here = await app.page.evaluate(() => ostrelAPI.getMessagingPlatforms('default'));
  // Takes the key with or without quotation marks: both "abc" and abc give abc.
  const key = /^API_SERVER_KEY=["']?([^"'\n]+)/m.exec(await readFile(join(user.home, '.env'), 'utf8'))?.[1];
  const address = `http://127.0.0.1:${user.apiPort}`;
  // The address is that of the same local engine, so both routes read the same data and differ
  // only in the way there.
  await app.page.evaluate(([url = '', key]) => ostrelAPI.setConnectionConfig('remote', url, key), [address, key]);
  // A key set to undefined here counts as absent for toEqual, so the remote answer has to lack the
  // port and name its source, and agree in the rest.
  expect(await app.page.evaluate(() => ostrelAPI.getMessagingPlatforms('default'))).toEqual({
    ...here,
    gatewayPort: undefined,
    source: 'remote-api',
  });

  // A quotation mark and a hash sign both mean something in an env file. The value has to survive
  // being written and read back.
  const change = { env: { TELEGRAM_ALLOWED_USERS: "o'hara #1" }, enabled: false, toolsets: { terminal: false } };
  await app.page.evaluate((it) => ostrelAPI.updateMessagingPlatform('telegram', it, 'default'), change);
  expect(await app.page.evaluate(() => ostrelAPI.testMessagingPlatform('telegram', 'default'))).toMatchObject({
    state: 'disabled',
  });
  // Read again from the engine, so this shows what was stored and not what was sent.
  const [telegram] = (await app.page.evaluate(() => ostrelAPI.getMessagingPlatforms('default'))).platforms;
  expect(telegram?.env_vars[1]?.value).toBe("o'hara #1");
  expect(telegram?.toolsets).toContainEqual({ key: 'terminal', enabled: false });
});
