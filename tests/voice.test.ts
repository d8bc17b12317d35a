import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { Call } from '../peers/speech/call.ts';
import { canSpeak } from '../peers/speech/recordings.ts';
import { startSpeechService } from '../peers/speech/server.ts';
import type { Application } from './application.ts';
import { createMicrophone, watchMicrophones } from './microphone.ts';
import { canGoOnline, createOnlineUser, type OnlineUser, signIn } from './online.ts';

const LIST = 'What is on my list?';
const THINK = 'Think before you answer. !think';
const WEATHER = 'Tell me what the weather will be like tomorrow.';
const KEY = 'sk-of-this-trial';

let user: OnlineUser;
let service: Awaited<ReturnType<typeof startSpeechService>>;
let microphone: ReturnType<typeof createMicrophone>;
let app: Application;
let page: Page;
let openMicrophones: () => Promise<number>;

const field = () => page.getByRole('textbox', { name: '消息' }).filter({ visible: true });
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
const status = (text: string) => page.locator('.voice-bar').getByText(text).waitFor();
const notice = (text: string) => page.locator('.voice-notice').getByText(text).waitFor();
const ended = () => page.locator('.voice-bar').waitFor({ state: 'detached' });
const said = () => page.locator('.said > p:visible').allInnerTexts();
const log = () => readFileSync(join(user.home, 'logs/desktop.log'), 'utf8');
const records = (tag: string, { id }: Call) =>
  [...log().matchAll(new RegExp(`${tag} (.*${id}.*)`, 'g'))].map(([, record = '']) => JSON.parse(record));

function storedSpeech(): unknown[] {
  using db = new DatabaseSync(join(user.home, 'state.db'), { readOnly: true });
  const rows = db
    .prepare("SELECT content FROM messages WHERE display_kind LIKE 'realtime_voice%' ORDER BY timestamp")
    .all();
  return rows.map(({ content }) => content);
}

async function dial(interruptions = 'guard', confirm = async () => {}): Promise<Call> {
  await press('语音模式');
  await press(/^GPT 语音/);
  await page.getByLabel('插话模式').selectOption(interruptions);
  await press('开始免提通话');
  await confirm();
  await status('正在听');
  return service.calls.at(-1) as Call;
}

describe.skipIf(!canGoOnline || !canSpeak)('voice', () => {
  beforeAll(async () => {
    [user, service] = await Promise.all([createOnlineUser({ practiceModel: false }), startSpeechService()]);
    writeFileSync(join(user.home, 'config.yaml'), 'model:\n  provider: openai\n  default: gpt-5\n');
    writeFileSync(join(user.home, '.env'), `OPENAI_API_KEY=${KEY}\n`);
    // The online build has to prepare these by itself.
    for (const name of ['.voice-components', 'models', 'quorvel-sensevoice-stt.py'])
      rmSync(join(user.home, name), { recursive: true });
    microphone = createMicrophone(join(dirname(user.home), 'microphone'));
    app = await user.start({ ...microphone.env, QUORVEL_OPENAI_URL: service.url, QUORVEL_SPEECH_OUTPUT: '1' });
    page = app.page;
    page.setDefaultTimeout(25_000);
    await signIn(page, '13800000001');
    await page.locator('.login-gate').waitFor({ state: 'detached' });
    openMicrophones = await watchMicrophones(page);
  });
  afterAll(() => Promise.all([user.remove(), service.close()]));

  test('dictation continues the draft, and never overwrites what was typed meanwhile', async () => {
    await expect.poll(() => page.evaluate(() => ostrelAPI.localSpeechReadiness())).toBeNull();
    microphone.willHear(0.4, LIST);
    async function dictate(meanwhile?: () => Promise<void>) {
      await press('语音输入');
      await status('正在录音');
      await meanwhile?.();
      await page.waitForTimeout(2600);
      await press('停止录音');
      await ended();
    }
    await field().fill('Good morning.');
    await dictate();
    expect(await field().inputValue()).toBe(`Good morning. ${LIST}`);
    await dictate(() => field().fill('Typed instead'));
    await notice(LIST);

    await press('语音输入');
    await status('正在录音');
    await page.keyboard.press('Escape');
    await ended();
    expect([await field().inputValue(), await openMicrophones()]).toEqual(['Typed instead', 0]);
    await field().fill('');
  });

  test('hands-free joins two sentences, reads the reply, and ends at a word', async () => {
    const opened = await page.evaluate(() => microphones.length);
    microphone.willHear(1.2, LIST, 1.5, THINK, 9, '停');
    await press('语音模式');
    await press(/^本地语音/);
    await expect.poll(said).toEqual([`${LIST} ${THINK}`]);
    await status('打断');
    await ended();
    expect([await openMicrophones(), await page.evaluate(() => microphones.length)]).toEqual([0, opened + 1]);
    expect(await said()).toEqual([`${LIST} ${THINK}`]);
  });

  test('a call hands a task to the chat, corrects another while it runs, and is written down', async () => {
    await field().fill('/new');
    await page.keyboard.press('Enter');
    await page.locator('.transcript.blank:visible').waitFor();
    microphone.willHear(2, LIST);
    const call = await dial();
    expect(call.session).toMatchObject({ model: 'gpt-live-1.1', delegation: { responses: { model: 'gpt-5' } } });
    await expect.poll(() => call.heard.length).toBe(1);
    await call.transcribe('Which files are there?');
    await call.delegate('List the files. !tool');
    await expect.poll(() => call.results).toEqual([{ status: 'completed', message: expect.stringMatching(/\w/) }]);
    await call.say('There are three files in the folder.');
    await status('GPT 正在说话');
    await status('正在听');

    const slow = await call.delegate('Count them. !slow:3');
    await expect
      .poll(() => JSON.stringify(call.received.filter(({ type }) => type === 'session.update')))
      .toContain(slow);
    await call.transcribe('Wait, think first.');
    await call.amend(slow, 'Think first. !think');
    await expect
      .poll(() => call.results.map((result) => result.status))
      .toEqual(['completed', 'received', 'completed']);
    await press('挂断');

    await expect
      .poll(storedSpeech)
      .toEqual(['Which files are there?', 'There are three files in the folder.', 'Wait, think first.']);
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
    expect(await openMicrophones()).toBe(0);

    // The next turn reads the store, which now holds the call too.
    await field().fill('Thanks. !think');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: '停止', exact: true }).waitFor({ state: 'detached' });
    await page.waitForTimeout(1000);
    expect(await said()).toEqual([
      'Which files are there?',
      'List the files. !tool',
      'Count them. !slow:3',
      'Think first. !think',
      'Wait, think first.',
      'Thanks. !think',
    ]);
  });

  test('of three utterances only the one that the guard approves reaches the call', async () => {
    microphone.willHear(2.5, LIST, 1.3, WEATHER, 1.3, LIST);
    service.verdicts.push('BACKGROUND', 'ALLOW', 'Perhaps');
    const call = await dial('verified', async () => {
      const agree = (dialog: Page) => dialog.getByRole('button', { name: '仅本次启用' });
      const find = async () => {
        for (const open of page.context().pages()) if (await agree(open).count()) return open;
        return undefined;
      };
      await expect.poll(find).toBeDefined();
      await agree((await find()) as Page)
        .click()
        .catch(() => {}); // its window closes under the click
    });
    await notice('没听清这句话');
    await expect.poll(() => call.heard.length).toBe(1);
    expect(service.reviews).toHaveLength(3);
    expect(call.heard[0]).toBeGreaterThan(2300);
    await press('挂断');
  });

  test('a service that dies, and a quit, each end the call with one record and without the key', async () => {
    microphone.willHear(1);
    const killed = await dial();
    await killed.transcribe('Last words.');
    await expect.poll(said).toContain('Last words.');
    await service.dropCalls();
    await notice('实时语音连接已断开。');
    await expect.poll(storedSpeech).toContain('Last words.');
    await expect.poll(() => records('GPT_LIVE_USAGE', killed)).toMatchObject([{ finalUsageConfirmed: false }]);

    const quit = await dial();
    expect(quit.session.input.at(-1).content[0].text).toBe('Last words.');
    expect(await app.quit()).toBe(0);
    expect(records('GPT_LIVE_USAGE', quit)).toMatchObject([{ closeReason: 'app-quit' }]);
    expect(log() + app.output()).not.toContain(KEY);
  });
});
