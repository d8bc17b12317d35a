/*
 * Sends code words such as "!think" or "!drop" from a page to a running engine and compares the
 * rows that the page then shows. One engine serves all the tests, while each test opens a page of
 * its own. Where a test kills the engine, the page's next call for a dashboard starts it again.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ContinuousChatBusyError } from '../failures/index.ts';
import { installLiveEngine, type LiveEngine } from './live-engine.fixture.ts';
import { openPage, type Page, stubMainProcess } from './page.fixture.ts';

/** The transport against the stand-in engine, over a real socket. */
let engine: LiveEngine;

beforeAll(async () => {
  engine = await installLiveEngine();
});
afterAll(() => engine.remove());

beforeEach(() => {
  // Starting is harmless while the server runs. After a kill it comes back under the same address,
  // since port and token are chosen once, at installation.
  stubMainProcess().startDashboard.mockImplementation(async () => {
    const { address, pid, port } = await engine.start();
    return { supported: true, running: true, connection: { mode: 'local', pid, port, wsUrl: address } };
  });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const LOST = '连接已中断。Quorvel 正在确认消息是否送达以及任务结果。';

/**
 * Rows arrive bit by bit, so a check is repeated until it holds.
 */
const eventually = (check: () => void) => vi.waitFor(check, { interval: 5 });
const reads = (chat: Page, ...rows: string[]) => eventually(() => expect(chat.read()).toEqual(rows));
const rests = (chat: Page) => eventually(() => expect(chat.page.loading).toBe(false));

// In "!process" the second answer follows without another prompt.
test.each([
  ['!think', ['thought First I look at what is asked. Then I answer.', 'agent Done thinking.']],
  [
    '!tool',
    [
      'tool read_file completed',
      'tool_result',
      'tool browser_click completed',
      'tool_result',
      'agent The file has two lines; the page has no such button.',
    ],
  ],
  ['!fail:model_not_found', ['agent  ✗ model_not_found']],
  ['!refs', ['agent  ✗ 引用内容超过当前模型上下文的 50%。请减少文件或目录引用后重试。']],
  ['!refuse', ['agent  ✗ This account may not use the model.']],
  ['!process', ['agent I started the build and tell you when it ends.', 'agent The build is done.']],
  ['!show:goal', ['agent You have seen: goal.', 'goal_status']],
])('%s', async (word, answer) => {
  const chat = openPage();
  await chat.send(word);
  await reads(chat, `user ${word}`, ...answer);
  await rests(chat);
});

test('a turn is stopped; of three messages sent at once each is answered in its place', async () => {
  const chat = openPage();
  await chat.send('!hold');
  // The turn must be seen running before it is stopped, or the stop could come too early to leave
  // the half answer "Working. ■".
  await reads(chat, 'user !hold', 'agent Working. …');
  await chat.stop();
  // None waits for the one before, so the rows prove that each answer stands below its own
  // question.
  await Promise.all(['!show:title', '!think', '!show:moa'].map((word) => chat.send(word)));
  await reads(
    chat,
    'user !hold',
    'agent Working. ■',
    'user !show:title',
    'agent You have seen: title.',
    'user !think',
    'thought First I look at what is asked. Then I answer.',
    'agent Done thinking.',
    'user !show:moa',
    'agent You have seen: moa.',
  );
  await rests(chat);
});

test('an engine that is busy twice gets the message once', async () => {
  const chat = openPage();
  const send = () => chat.send('!busy:2', { queued: true });
  // Both refusals reach the caller as a busy error, and the caller sends again. The single user
  // row at the end shows that refused attempts leave none behind.
  await expect(send()).rejects.toThrow(ContinuousChatBusyError);
  await expect(send()).rejects.toThrow(ContinuousChatBusyError);
  await send();
  await reads(chat, 'user !busy:2', 'agent I have it.');
});

test('a dropped connection is made anew, and the whole answer arrives', async () => {
  const chat = openPage();
  await chat.send('!drop');
  await reads(chat, 'user !drop', 'agent part 1 part 2 part 3 part 4 part 5 part 6');
  await rests(chat);
});

test('the conversation goes on after a crash of the engine and after the loss of its session', async () => {
  const chat = openPage();
  await chat.send('!hold');
  await reads(chat, 'user !hold', 'agent Working. …');
  await engine.kill();
  await reads(chat, 'user !hold', `agent Working. ✗ ${LOST}`);
  // Taken after the crash and compared at the end: neither the new server process nor the lost
  // session may move the chat to another conversation id.
  const { ostrelSessionId } = chat.options();
  for (const message of ['!show:title', '!lost']) {
    await chat.send(message);
    // The next message waits until this turn is over, so that "!lost" meets a resting chat.
    await rests(chat);
  }
  // The first two rows belong to the turn that the crash cut short, and are left out here.
  expect(chat.read().slice(2)).toEqual([
    'user !show:title',
    'agent You have seen: title.',
    'user !lost',
    'agent I have it.',
  ]);
  expect(chat.options().ostrelSessionId).toBe(ostrelSessionId);
});

test('an engine that is replaced before the prompt leaves: the next one gets it', async () => {
  // Only the first call kills the engine; later ones do nothing, so a second attempt can get
  // through.
  const onBeforeWorkSubmit = vi.fn(async () => {}).mockImplementationOnce(() => engine.kill());
  const chat = openPage({ onBeforeWorkSubmit });
  await chat.send('!think');
  await reads(chat, 'user !think', 'thought First I look at what is asked. Then I answer.', 'agent Done thinking.');
  await rests(chat);
});

test('the agent asks, and goes on with the answer', async () => {
  const chat = openPage();
  await chat.send('!clarify');
  await eventually(() => expect(chat.transport.view().question).not.toBeNull());
  await chat.transport.answerQuestion(chat.transport.view().question ?? '', 'The second');
  await eventually(() => expect(chat.read().at(-1)).toBe('agent So it is The second.'));
  await chat.send('!approve');
  await eventually(() => expect(chat.transport.view().approval?.steps[0]?.text).toBe('rm -r build'));
  // Typed as a message, the command answers the waiting approval, yet stands in the chat as a row
  // of the user's.
  await chat.send('/approve');
  await eventually(() =>
    expect(chat.read().slice(-4)).toEqual([
      'user !approve',
      'tool terminal completed',
      'user /approve',
      'agent The folder is gone.',
    ]),
  );
  await rests(chat);
});
