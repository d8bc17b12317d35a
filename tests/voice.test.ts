/*
 * Drives the desktop application by its own buttons, with played speech and a local speech
 * service, and then checks the screen, the SQLite store and the log against each other. One user,
 * service, microphone and application serve the whole suite, so the tests depend on running one
 * after another. Before a test, leftover calls are ended, a blank chat is opened and the time is
 * noted; the store is read from that time on. The helpers look up the current page whenever they
 * are called, so they go on working after a restart in the middle. The last test quits the
 * application, so nothing that needs the page can follow it.
 */
import { copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { Call } from '../peers/speech/call.ts';
import { canSpeak } from '../peers/speech/recordings.ts';
import { startSpeechService } from '../peers/speech/server.ts';
import type { Application } from './application.ts';
import { type Microphone, microphoneEnvironment, plugMicrophone } from './microphone.ts';
import { canGoOnline, createOnlineUser, type OnlineUser, signIn } from './online.ts';

const LIST = 'What is on my list?';
const THINK = 'Think before you answer. !think';
const WEATHER = 'Tell me what the weather will be like tomorrow.';
const KEY = 'sk-of-this-trial';

let user: OnlineUser;
let service: Awaited<ReturnType<typeof startSpeechService>>;
let microphone: Microphone;
let app: Application;
let page: Page;
/** Of the running test. */
let begun: number;

/**
 * The visible filter matters because Playwright refuses to act on a locator that matches several
 * elements, and a hidden chat may hold the same field.
 */
const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).filter({ visible: true });
const press = (name: string | RegExp) => button(name).click();
const status = (text: string) => page.locator('.voice-bar').getByText(text).waitFor();
const notice = (text: string) => page.locator('.voice-notice:visible').getByText(text).waitFor();
/**
 * Waits until the bar has left the document; a bar that is merely hidden doesn't count as ended.
 */
const ended = () => page.locator('.voice-bar').waitFor({ state: 'detached' });
const said = () => page.locator('.said > p:visible').allInnerTexts();
const log = () => readFileSync(join(user.home, 'logs/desktop.log'), 'utf8');
/**
 * Takes what follows the tag on a log line that also holds the call's id, and parses it as JSON.
 * The dot doesn't match a line break, so one line makes one record, in the order of the log. A
 * call that has logged nothing yet gives an empty list, which lets callers poll.
 */
const records = (tag: string, { id }: Call) =>
  [...log().matchAll(new RegExp(`${tag} (.*${id}.*)`, 'g'))].map(([, record = '']) => JSON.parse(record));

/** What this test has left in the store. */
function stored(condition: string, order = 'timestamp'): unknown[] {
  // Closed again by the using declaration on return, also after an error. Opened read-only because
  // the application may have the same file open.
  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  // The store counts in seconds and the clock here in milliseconds: a test begun at 5500 finds the
  // rows with a timestamp above 5.5.
  const rows = db
    .prepare(`SELECT content FROM messages WHERE timestamp > ? AND ${condition} ORDER BY ${order}`)
    .all(begun / 1000);
  return rows.map(({ content }) => content);
}
/**
 * Words spoken in a call carry their own display kind, which keeps them apart from typed messages
 * and from tasks handed to the chat.
 */
const storedSpeech = () => stored("display_kind LIKE 'realtime_voice%'");

/** Waits for a status that may be gone again before anybody looks. */
async function passesThrough(text: string, cause: () => Promise<unknown>): Promise<void> {
  // The handle refers to an object that lives on in the page, so the observer can set its flag
  // while the test is busy with the cause. The bar has to exist already, and a bar that replaces
  // it later isn't watched.
  const watch = await page.locator('.voice-bar').evaluateHandle((bar, wanted) => {
    const found = { seen: false };
    // Once true, the flag stays true, whatever the bar shows afterwards.
    const look = () => (found.seen ||= bar.textContent.includes(wanted));
    new MutationObserver(look).observe(bar, { subtree: true, childList: true, characterData: true });
    return found;
  }, text);
  // The cause comes after the observer is in place; the other way round, a short status could be
  // over before the watch begins.
  await cause();
  await expect.poll(() => watch.evaluate(({ seen }) => seen)).toBe(true);
}

/**
 * Starts a call through the dialog and resolves once the bar says that it is listening. The
 * confirm step runs between the press and that status, for modes that first ask for consent. The
 * result is the newest call of the service, so dial one at a time.
 */
async function dial(interruptions = 'guard', confirm = async () => {}): Promise<Call> {
  await press('语音模式');
  await press(/^GPT 语音/);
  await page.getByLabel('插话模式').selectOption(interruptions);
  await press('开始免提通话');
  await confirm();
  await status('正在听');
  return service.calls.at(-1) as Call;
}

/**
 * Replaces both app and page. A microphone is plugged into one page, so whoever calls this again
 * has to plug a new one.
 */
async function start(): Promise<void> {
  app = await user.start({
    ...microphoneEnvironment(join(dirname(user.home), 'microphone')),
    QUORVEL_OPENAI_URL: service.url,
    QUORVEL_SPEECH_OUTPUT: '1',
  });
  page = app.page;
}

describe.skipIf(!canGoOnline || !canSpeak)('voice', () => {
  beforeAll(async () => {
    // The service must be up before the start below, which hands its address to the application.
    [user, service] = await Promise.all([createOnlineUser({ practiceModel: false }), startSpeechService()]);
    writeFileSync(join(user.home, 'config.yaml'), 'model:\n  provider: openai\n  default: gpt-5\n');
    writeFileSync(join(user.home, '.env'), `OPENAI_API_KEY=${KEY}\n`);
    // The online build has to prepare these by itself.
    for (const name of ['.voice-components', 'models', 'quorvel-sensevoice-stt.py'])
      rmSync(join(user.home, name), { recursive: true });
    // Comes after the settings are written and the three entries are gone, so that the first start
    // already meets this state.
    await start();
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    microphone = await plugMicrophone(page);
  });
  // Also a second try begins with no call, and in a chat of its own.
  beforeEach(async () => {
    await page.keyboard.press('Escape');
    // The list is taken without waiting, so with no call open the loop simply does nothing.
    for (const end of await page.locator('.voice-bar button:last-child').all()) await end.click();
    await button(/^新建聊天/).click();
    await page.locator('.transcript.blank:visible').waitFor();
    // Noted after the blank chat is there, so that rows from the tests before stay out of what
    // stored returns.
    begun = Date.now();
  });
  afterAll(() => Promise.all([user.remove(), service.close()]));

  test('dictation continues the draft, never overwrites what was typed meanwhile, and goes with a message sent in it', async () => {
    // Null stands for nothing left to wait for. The components were removed before the start, so
    // this may take a while, and dictation can't be tried earlier.
    await expect.poll(() => page.evaluate(() => ostrelAPI.localSpeechReadiness())).toBeNull();
    // Records once and waits until the bar is gone. The meanwhile step runs with the recording on
    // but before the words are played; empty words leave the recording silent.
    async function dictate(meanwhile?: () => Promise<void>, words = LIST) {
      await press('语音输入');
      await status('正在录音');
      await meanwhile?.();
      if (words) await microphone.hear(words);
      await press('停止录音');
      await ended();
    }
    await field().fill('Good morning.');
    await dictate();
    expect(await field().inputValue()).toBe(`Good morning. ${LIST}`);
    // Select-all and typing replace the draft during the recording. The recognised words then have
    // no place of their own: the field keeps the typed text, and the words have to appear in a
    // notice.
    await dictate(async () => {
      await page.keyboard.press('Control+A'); // whoever has pressed the button types on
      await page.keyboard.type('Typed instead');
    });
    // Advice goes when the user types on; words that are nowhere else stay.
    await page.keyboard.type(',');
    await notice(LIST);
    // A silent recording lays its advice over the notice with the words. Typing removes the
    // advice, and the earlier words have to come back, since they exist nowhere else.
    await dictate(undefined, '');
    await notice('没有听到');
    await page.keyboard.type(' then');
    await notice(LIST);
    await press('关闭');
    await page.locator('.voice-notice:visible').waitFor({ state: 'detached' });

    await press('语音输入');
    await status('正在录音');
    await page.keyboard.press('Escape');
    await ended();
    // Escape throws the recording away: the draft is what was typed, namely the replacement, the
    // comma and the last word, and no microphone is left open.
    expect([await field().inputValue(), await microphone.open()]).toEqual(['Typed instead, then', 0]);

    await field().fill('Tell me:');
    await press('语音输入');
    await status('正在录音');
    await microphone.hear(LIST);
    await field().press('Enter');
    // Pressed twice in a row while the words may still be on their way. However the two presses
    // are handled, exactly one message may come of them, with the draft and the words joined.
    await field().press('Enter');
    await expect.poll(said).toEqual([`Tell me: ${LIST}`]);
    expect(await field().inputValue()).toBe('');
  });

  test('hands-free joins two sentences, reads the reply, and ends at a word', async () => {
    const opened = await microphone.timesOpened();
    await press('语音模式');
    await press(/^本地语音/);
    await microphone.measured();
    // The status for interrupting shows only for a while, so the watch has to be in place before
    // the first sentence is played.
    await passesThrough('打断', () => microphone.hear(LIST, 1.5, THINK));
    await status('正在听');
    await microphone.hear('停');
    await ended();
    // One more opening than before: the microphone stays the same through both sentences, the
    // reply and the closing word.
    expect([await microphone.open(), await microphone.timesOpened()]).toEqual([0, opened + 1]);
    // The pause of 1.5 doesn't split the message, and the word that ends the talk isn't sent as
    // one.
    expect(await said()).toEqual([`${LIST} ${THINK}`]);
  });

  test('a call hands a task to the chat, corrects another while it runs, and is written down', async () => {
    const call = await dial();
    expect(call.session).toMatchObject({ model: 'gpt-live-1.1', delegation: { responses: { model: 'gpt-5' } } });
    await microphone.hear(LIST);
    await expect.poll(() => call.heard).not.toEqual([]);
    await call.transcribe('Which files are there?');
    await call.delegate('List the files. !tool');
    // Compares the whole list, so a task that was answered twice would fail here.
    await expect.poll(() => call.results).toEqual([{ status: 'completed', message: expect.stringMatching(/\w/) }]);
    await passesThrough('GPT 正在说话', () => call.say('There are three files in the folder.'));
    await status('正在听');

    // This task stays open until it is corrected. The correction below waits until a session
    // update names the task, because before that the application might not know it yet.
    const task = await call.delegate('Count them. !hold');
    await expect
      .poll(() => JSON.stringify(call.received.filter(({ type }) => type === 'session.update')))
      .toContain(task);
    await call.transcribe('Wait, think first.');
    await call.amend(task, 'Think first. !think');
    // The first entry belongs to the file list. The correction is acknowledged as received, and
    // the held task then completes once, not once for itself and once for its correction.
    await expect
      .poll(() => call.results.map((result) => result.status))
      .toEqual(['completed', 'received', 'completed']);
    await press('挂断');

    // Just what was spoken, by either side; the texts of the delegated tasks are stored too, but
    // not as speech.
    await expect
      .poll(storedSpeech)
      .toEqual(['Which files are there?', 'There are three files in the folder.', 'Wait, think first.']);
    // The array must have exactly one element, so a second record for the same call fails. Two
    // delegations and one amendment make the counts 2 and 1.
    await expect
      .poll(() => records('GPT_LIVE_USAGE', call))
      .toMatchObject([
        {
          closeReason: 'session-closed',
          newTaskCalls: 2,
          amendmentCalls: 1,
          inputTokens: 360,
          finalUsageConfirmed: true,
        },
      ]);
    expect(records('GPT_LIVE_PLAYBACK', call)[0].matched).toBeGreaterThan(0);
    expect(await microphone.open()).toBe(0);

    // The next turn reads the store, which now holds the call too.
    await field().fill('Thanks. !think');
    await page.keyboard.press('Enter');
    // One such answer belongs to the corrected task and one to this message.
    await expect.poll(() => stored("role = 'assistant' AND content LIKE '%Done thinking.'")).toHaveLength(2);
    await page.locator('.prose:visible').last().getByText('Done thinking.').waitFor();
    await button('停止').waitFor({ state: 'detached' });
    await expect
      .poll(said)
      .toEqual([
        'Which files are there?',
        'List the files. !tool',
        'Count them. !hold',
        'Think first. !think',
        'Wait, think first.',
        'Thanks. !think',
      ]);
  });

  test('a call outlives a compression, and nothing that is said comes between a question and its answer', async () => {
    const call = await dial();
    await call.transcribe('One for the list.');
    for (const words of ['Hello !think', 'Again !think', 'Shorter !compact']) {
      await field().fill(words);
      await page.keyboard.press('Enter');
      // The message has to be seen before the wait for the stop button to go. Checked at once, the
      // button might not have appeared yet, and the wait would pass before the turn had begun.
      await page.locator('.said > p:visible').getByText(words).waitFor();
      await button('停止').waitFor({ state: 'detached' });
    }
    await call.transcribe('Two for the list.');
    await field().fill('Ask me !clarify');
    await page.keyboard.press('Enter');
    await button('Tea').waitFor();
    // Said while the question is still open. The leading space belongs to the words, which is why
    // the pieces can be joined without a separator below.
    await call.transcribe(' Let me think.');
    await press('挂断');
    // Gives anything that would be stored too early a second to arrive, while the question still
    // lacks its answer.
    await page.waitForTimeout(1000);
    await press('Tea');
    // How many rows the words make depends on the pauses between them.
    await expect.poll(() => storedSpeech().join('')).toBe('One for the list.Two for the list. Let me think.');
    // Ordered by id, so by insertion: the next turn depends on which row follows which, and
    // timestamps could hide a row that was put in between.
    const rows = stored('true', 'id');
    const question = stored("role = 'assistant' AND tool_calls IS NOT NULL", 'id').at(-1);
    expect(rows[rows.lastIndexOf(question) + 1]).toBe('{"answer": "Tea"}');
    await ended();
  });

  test('each agent calls with its own key, whichever is the active one', async () => {
    const folder = join(user.home, 'profiles/second');
    mkdirSync(folder, { recursive: true });
    const statusOf = (profile: string) =>
      page.evaluate(`quorvelRealtimeVoice.status({ profile: '${profile}', provider: 'openai', model: 'gpt-5' })`);
    copyFileSync(join(user.home, 'config.yaml'), join(folder, 'config.yaml'));
    // The second profile has the same settings but no key of its own, and mustn't borrow the one
    // of the active profile.
    expect([await statusOf('default'), await statusOf('second')]).toEqual(['ready', 'missing-key']);
    writeFileSync(join(folder, '.env'), `OPENAI_API_KEY=${KEY}\n`);
    expect([await statusOf('second'), await statusOf('third')]).toEqual(['ready', 'missing-key']);
  });

  test('of three utterances only the one that the guard approves reaches the call', async () => {
    // Both arrays belong to the service, so they are emptied and refilled in place; verdicts left
    // from before would shift the three given here.
    service.reviews.length = 0;
    service.verdicts.splice(0, Infinity, 'BACKGROUND', 'ALLOW', 'Perhaps');
    const call = await dial('verified', async () => {
      const agree = (dialog: Page) => dialog.getByRole('button', { name: '仅本次启用' });
      // The request for consent may open in a window of its own, so all pages of the context are
      // searched. Counting doesn't wait, and the poll repeats the search.
      const find = async () => {
        for (const open of page.context().pages()) if (await agree(open).count()) return open;
        return undefined;
      };
      await expect.poll(find).toBeDefined();
      await agree((await find()) as Page)
        .click()
        .catch(() => {}); // its window closes under the click
    });
    await microphone.measured();
    for (const [index, sentence] of [LIST, WEATHER, LIST].entries()) {
      await microphone.hear(sentence);
      // Waiting for the review keeps sentence and verdict paired: the first is background, the
      // second is allowed, and the third gets an answer that is neither and must not count as
      // consent.
      await expect.poll(() => service.reviews.length).toBe(index + 1);
    }
    await notice('没听清这句话');
    // Only the second lasts more than two seconds.
    await expect.poll(() => call.heard).toEqual([expect.toSatisfy((milliseconds) => milliseconds > 2000)]);
    await press('挂断');
  });

  test('a call ends, with its words stored, when another page covers its chat', async () => {
    const call = await dial();
    await call.transcribe('See you.');
    await expect.poll(said).toContain('See you.');
    await press(/^工作场景/);
    await page.getByRole('status').getByText('语音交谈已结束').waitFor();
    // Leaving the chat closes the call just as hanging up does: one usage record, a released
    // microphone and the words in the store.
    await expect.poll(() => records('GPT_LIVE_USAGE', call)).toHaveLength(1);
    expect(await microphone.open()).toBe(0);
    await expect.poll(storedSpeech).toEqual(['See you.']);
  });

  test('what was said outlives the engine that lost its chat, and a quit in the middle of a task', async () => {
    const orphan = await dial();
    const { connection } = await page.evaluate(() => ostrelAPI.dashboardStatus());
    // Kills the engine behind the chat but not the call, so the next words can be shown but not
    // stored. Hanging up then has to offer saving again instead of dropping them.
    process.kill(connection?.pid as number, 'SIGKILL');
    await orphan.transcribe('Remember the milk.');
    await expect.poll(said).toEqual(['Remember the milk.']);
    await press('挂断');
    await notice('语音记录还在当前聊天中');
    await press('重试保存');
    await expect.poll(storedSpeech).toEqual(['Remember the milk.']);
    // Saving again stores the words without showing them a second time.
    expect(await said()).toEqual(['Remember the milk.']);

    await button(/^新建聊天/).click();
    const busy = await dial();
    await busy.delegate('Count them. !slow:60');
    // The first numbers prove that the long task is under way when the window is asked to close.
    await page.locator('.prose:visible').getByText('1 2').waitFor();
    await busy.transcribe('And the bread.');
    await expect.poll(said).toContain('And the bread.');
    // Listens before the window is closed, since an exit that came earlier would be missed and the
    // wait would never end.
    const exit = new Promise((resolve) => app.process.on('exit', resolve));
    page.on('dialog', () => {}); // Without it, this end of the line would let the window close.
    await page.close({ runBeforeUnload: true });
    const question = page.getByRole('alertdialog');
    await question.getByText('通话内容还没有保存').waitFor();
    await question.getByRole('button', { name: '退出' }).click();
    await exit;
    // The first call and the interrupted one are both in the store, although the application was
    // told to quit with words unsaved.
    expect(storedSpeech()).toEqual(['Remember the milk.', 'And the bread.']);

    await start();
    microphone = await plugMicrophone(page);
    await page.getByText('Remember the milk.').first().click();
    await expect.poll(said).toEqual(['Remember the milk.']);
  });

  test('a service that dies, and a quit, each end the call with one record and without the key', async () => {
    const killed = await dial();
    await killed.transcribe('Last words.');
    await expect.poll(said).toContain('Last words.');
    await service.dropCalls();
    await notice('实时语音连接已断开。');
    await expect.poll(storedSpeech).toContain('Last words.');
    // With the connection gone there is no final count from the service, and the record has to say
    // so.
    await expect.poll(() => records('GPT_LIVE_USAGE', killed)).toMatchObject([{ finalUsageConfirmed: false }]);

    const quit = await dial();
    // A new call in the same chat is given what was said in the one before.
    expect(quit.session.input.at(-1).content[0].text).toBe('Last words.');
    expect(await app.quit()).toBe(0);
    // Quitting during a call still has to write its one record, before the process ends.
    expect(records('GPT_LIVE_USAGE', quit)).toMatchObject([{ closeReason: 'app-quit' }]);
    expect(log() + app.output()).not.toContain(KEY);
  });
});
