/*
 * Runs createChatTabs against a window made of plain closures, and checks which tabs stand, which
 * is active, and what is asked, stored or said. Reads of history stay open until a test answers
 * them, so a test can put other actions between a request and its answer, or answer requests out
 * of order. Profile and connection sit in one mutable record that the tabs ask anew, which lets a
 * test change the engine midway. Timers are fake, so whatever is saved after a delay appears only
 * once a test advances the clock.
 */
import { act, render } from '@testing-library/react';
import { createElement } from 'react';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { HistoryItem, HistorySlice } from '../../../shared/history/items.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { Toasts } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import { type ChatRun, sessionMarks } from '../runs/index.ts';
import { tabLimit, visiblePlaces } from './bar/fit.ts';
import { createChatTabs } from './tabs.ts';
import type { CloseReview } from './types.ts';

/**
 * Two rows, a question and its answer. Tests that look at a restored tab's seed count on that
 * length.
 */
const stored = (text: string): HistoryItem[] => [
  { kind: 'user', id: 1, content: text, timestamp: 100 },
  { kind: 'assistant', id: 2, content: 'Yes', timestamp: 101 },
];

/**
 * Gives each test tabs of its own and the levers to move them. The closures read `layout` at call
 * time, so putting another connection or profile into it counts from the next question on, without
 * telling the tabs.
 */
function createWindow() {
  // One entry for each call of readHistory, in the order of the calls. Tests address them by
  // index, so a read more or less in the code shifts every later index of a test.
  const reads: {
    sessionId: string;
    answer(items: HistoryItem[]): Promise<void>;
    lack(): Promise<void>;
    fail(): Promise<void>;
  }[] = [];
  const connection = { mode: 'local' as const, identity: 'a' };
  const layout = { profile: 'default', connection, latest: {} as Record<string, string> };
  const tabs = createChatTabs({
    activeProfile: () => layout.profile,
    setActiveProfile(profile) {
      layout.profile = profile;
    },
    showChat: () => {},
    historyConnection: () => layout.connection,
    // Maps a conversation to the one that continues it. An id that isn't listed is its own latest.
    latestSession: async (id) => layout.latest[id] ?? id,
    readHistory(sessionId) {
      const { promise, resolve, reject } = Promise.withResolvers<HistorySlice>();
      // Advancing by zero milliseconds lets the promise callbacks that hang on the answer run, so
      // that a test may look at the tabs right after awaiting it.
      const settled = async () => void (await vi.advanceTimersByTimeAsync(0));
      reads.push({
        sessionId,
        // The slice names nothing earlier, so reading ends with this one page however many rows
        // were wanted.
        answer(items) {
          resolve({ items });
          return settled();
        },
        // No rows and `isLost` together mean that the store doesn't have the conversation. No rows
        // alone is a conversation without messages, which `answer([])` gives.
        lack() {
          resolve({ items: [], isLost: true });
          return settled();
        },
        fail() {
          reject(new Error('no'));
          return settled();
        },
      });
      return promise;
    },
  });
  // The resume isn't awaited, because it would wait for the read that only the next line answers.
  // Dropping the seeds afterwards does what happens once the pages have taken their first rows; a
  // seed that a test finds later therefore comes from a later read.
  const open = async (sessionId: string, title = sessionId) => {
    void tabs.handleResumeSession(sessionId, undefined, { title, startedAt: 5 });
    await reads.at(-1)?.answer(stored(title));
    tabs.dropSeeds(tabs.view().mounted);
  };
  // Takes all runs, so a tab that was closed while its work goes on is still in this list. The
  // dash stands for a run without a title, as a blank tab is.
  const titles = () => tabs.view().runs.map((run) => run.title ?? '–');
  const active = () => tabs.view().runs.find((run) => run.runId === tabs.view().activeRunId);
  const runOf = (title: string) => tabs.view().runs.find((run) => run.title === title)?.runId ?? '';
  return { tabs, reads, layout, open, titles, active, runOf };
}

// The language is fixed because some tests compare words shown to the user.
beforeEach(() => {
  setLocale('en');
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('a new chat takes the blank tab; one with a draft stays', () => {
  const { tabs, titles, active } = createWindow();
  tabs.handleNewChat();
  expect(titles()).toHaveLength(1);
  const run = active();
  // The last argument is the revision that the change builds on. It is 0 for a draft nobody has
  // touched; later changes in these tests pass the revision they have just read.
  if (run) tabs.draftOf(run).update({ text: 'half a thought' }, 0);
  tabs.handleNewChat();
  expect(titles()).toHaveLength(2);
  expect(active()).not.toBe(run);
});

test('a new chat into which words are being dictated stays beside others, and its closing asks until they have come', async () => {
  const { tabs, open, titles, active } = createWindow();
  const dictation = Promise.withResolvers<void>();
  const run = active() as ChatRun;
  // While the promise is open the blank tab counts as used. Opening 'a' then adds a second tab,
  // where it would otherwise have taken the blank one's place, and closing has to ask.
  void run.activity.holdPage(dictation.promise, true);
  await open('a');
  expect([titles(), tabs.decideClose(run).single]).toEqual([['–', 'a'], 'confirm']);
  dictation.resolve();
  // The hold ends in a callback of the promise, so without this turn of the queue the tab would
  // still ask.
  await vi.advanceTimersByTimeAsync(0);
  expect(tabs.decideClose(run).single).toBe('direct');
});

describe('opening a stored conversation', () => {
  test('twice quickly gives one tab, in place of the blank one, with its history', async () => {
    const { tabs, reads, titles, active } = createWindow();
    void tabs.handleResumeSession('s1', undefined, { title: 'Taxes', startedAt: 5, contextFolder: '/home/a/tax/' });
    void tabs.handleResumeSession('s1');
    // The second call finds 's1' already on its way and starts no read of its own. The title and
    // the folder of the first call must survive it, though the second brought neither.
    expect([reads.length, tabs.view().resumingSessionId]).toEqual([1, 's1']);
    await reads[0]?.answer(stored('Hi'));
    expect(titles()).toEqual(['Taxes']);
    // The project is the last part of the folder, so '/home/a/tax/' gives 'tax' in spite of the
    // closing slash. After a restore nobody knows yet whether work is going on, hence
    // `closeUnknown`.
    expect(active()).toMatchObject({ sessionId: 's1', startedAt: 5, project: 'tax', closeUnknown: true });
    expect(active()?.seed).toHaveLength(2);
    tabs.dropSeeds(tabs.view().mounted);
    expect(active()?.seed).toBeUndefined();
    // The conversation has its tab now, so opening it again only has to go there: the count of
    // reads stays at one.
    await tabs.handleResumeSession('s1');
    expect(reads).toHaveLength(1);
  });

  test('has in its message what was typed while it was read', async () => {
    const { tabs, reads, active } = createWindow();
    const draft = () => tabs.draftOf(active() as ChatRun).read()?.text ?? '';
    void tabs.handleResumeSession('s1', undefined, { title: 'One' });
    for (const key of 'Hi!') tabs.handleStrayKey(key);
    // There is no tab for 's1' yet, and the words mustn't fall into the blank chat in front. They
    // wait apart and become the draft of the tab once it opens.
    expect(draft()).toBe('');
    await reads[0]?.answer(stored('One'));
    expect(draft()).toBe('Hi!');
  });

  test('and then another: the second wins, whichever comes first', async () => {
    const { tabs, reads, titles } = createWindow();
    void tabs.handleResumeSession('s1', undefined, { title: 'One' });
    void tabs.handleResumeSession('s2', undefined, { title: 'Two' });
    // The newer request is answered first. When the older answer comes after it, it must neither
    // add a tab nor take the place in front.
    await reads[1]?.answer(stored('2'));
    await reads[0]?.answer(stored('1'));
    expect([titles(), tabs.view().resumingSessionId]).toEqual([['Two'], null]);
  });

  test('and another, and the first again: that one opens, and the chat in front takes words only then', async () => {
    const { tabs, reads, titles } = createWindow();
    const opens = () => tabs.view().opening;
    // The third opening asks for the same conversation as the first, but the second has overtaken
    // that one, so a new read begins. Reads 0 and 1 are both out of date from here on.
    for (const title of ['One', 'Two', 'One']) void tabs.handleResumeSession(title, undefined, { title });
    // Answering both outdated reads changes nothing: the blank tab stays, and `opening` holds back
    // words until read 2 is in.
    for (const read of [1, 0]) await reads[read]?.answer(stored('early'));
    expect([titles(), opens()]).toEqual([['–'], true]);
    await reads[2]?.answer(stored('late'));
    expect([titles(), opens()]).toEqual([['One'], false]);
    void tabs.handleResumeSession('Two');
    // A new chat gives up the opening under way, so the chat in front takes words again although
    // that read is never answered.
    tabs.handleNewChat();
    expect(opens()).toBe(false);
    void tabs.handleResumeSession('Two');
    // A failure has to end `opening` too. Otherwise the chat in front would refuse words for good.
    await reads.at(-1)?.fail();
    expect([opens(), tabs.view().restoreError?.kind]).toEqual([false, 'session']);
  });

  test('that was compressed since shows where it goes on, in the tab that it has', async () => {
    const { tabs, reads, layout, open, titles, active } = createWindow();
    layout.latest = { old: 'new' };
    void tabs.handleResumeSession('old', undefined, { title: 'One' });
    // Opening by the outdated id takes two answers here. The tab then carries 'new' as its
    // conversation, while the title stays the one that the caller gave.
    for (const at of [0, 1]) await reads[at]?.answer(stored('1'));
    expect(active()).toMatchObject({ title: 'One', sessionId: 'new' });
    await open('s2', 'Two');
    void tabs.handleResumeSession('old');
    // Reads 0 and 1 went to the first opening and 2 to 's2', so index 3 is what the second opening
    // by the old id asks for. It leads to the tab of 'new' and adds none.
    await reads[3]?.answer(stored('1'));
    expect([titles(), active()?.title]).toEqual([['One', 'Two'], 'One']);
  });

  test('that the store has lost gets no tab, but a word; one that is empty opens', async () => {
    const { tabs, reads, titles } = createWindow();
    void tabs.handleResumeSession('s1', undefined, { title: 'One' });
    await reads[0]?.lack();
    expect([titles(), tabs.view().restoreError?.reason]).toEqual([['–'], expect.stringContaining('no longer')]);
    void tabs.handleResumeSession('s2', undefined, { title: 'Two' });
    // An empty answer without `isLost` is a proper conversation: it gets its tab, and the message
    // left by the failed opening goes.
    await reads[1]?.answer([]);
    expect([titles(), tabs.view().restoreError]).toEqual([['Two'], null]);
  });

  test('that cannot be read leaves the tabs alone and offers another try', async () => {
    const { tabs, reads, titles } = createWindow();
    void tabs.handleResumeSession('s1', undefined, { title: 'One' });
    await reads[0]?.fail();
    expect([titles(), tabs.view().restoreError?.kind]).toEqual([['–'], 'session']);
    // The message disappears as soon as the new try begins, before its read is answered. The try
    // knows the title from the first one, as 'One' below shows.
    void tabs.retryRestore();
    expect(tabs.view().restoreError).toBeNull();
    await reads[1]?.answer([]); // Its only question was stopped before it left.
    expect([titles(), tabs.view().restoreError]).toEqual([['One'], null]);
  });

  test('on a host that is away opens once it answers, unless the user writes elsewhere by then', async () => {
    const { tabs, reads, layout, titles } = createWindow();
    Object.assign(layout, { connection: { mode: 'ssh', identity: 'a' } });
    const field = document.body.appendChild(document.createElement('textarea'));
    // Looks once more at the host and tells what came of it. With an answering host, one answer
    // settles the look and the next the read that opens the conversation. If no such read follows,
    // the second answer meets a promise that is already settled and does nothing.
    const lookAgain = async (answers: boolean) => {
      const looked = tabs.retryOnceReadable();
      await (answers ? reads.at(-1)?.answer(stored('1')) : reads.at(-1)?.fail());
      if (answers) await reads.at(-1)?.answer(stored('1'));
      await looked;
      return [titles(), tabs.view().restoreError?.reason];
    };
    void tabs.handleResumeSession('s1', undefined, { title: 'One' });
    await reads.at(-1)?.fail();
    // The reason 'no' is the text of the error with which the read failed; a look that fails
    // leaves it standing.
    expect(await lookAgain(false)).toEqual([['–'], 'no']);
    expect(await lookAgain(true)).toEqual([['One'], undefined]);
    void tabs.handleResumeSession('s2', undefined, { title: 'Two' });
    await reads.at(-1)?.fail();
    // With the focus in a field of another part of the window, the host's answer clears the
    // message but opens nothing, so 'Two' gets no tab.
    field.focus();
    expect(await lookAgain(true)).toEqual([['One'], undefined]);
    // The field hangs on the document that later tests use too, and its focus would count there.
    field.remove();
  });

  test('while the connection changes gives nothing, and later a new tab beside the old, which counts again with its engine', async () => {
    const { tabs, reads, layout, open, titles, active } = createWindow();
    await open('s1', 'One');
    void tabs.handleResumeSession('s2');
    // The read for 's2' began on engine 'a' and is answered when 'b' is connected. What it brings
    // belongs to neither the new engine nor an error message, so both the tabs and `restoreError`
    // stay as they were.
    layout.connection = { mode: 'local', identity: 'b' };
    await reads[1]?.answer(stored('2'));
    expect([titles(), tabs.view().restoreError]).toEqual([['One'], null]);
    // Both engines may have a conversation 's1'. The tab from 'a' is not the one of 'b', so a read
    // and a second tab are needed.
    await open('s1', 'One there');
    expect(titles()).toEqual(['One', 'One there']);
    // A new record with the old mode and identity counts as the same engine; the object itself
    // doesn't matter. Going back to 's1' then finds the first tab without a fourth read.
    layout.connection = { mode: 'local', identity: 'a' };
    await tabs.handleResumeSession('s1');
    expect([reads.length, active()?.title]).toEqual([3, 'One']);
  });
});

describe('a profile that the engine refuses', () => {
  test.each([
    ['with a blank tab', false],
    ['with a conversation', true],
  ])('%s leads back, and what was typed for it keeps its tab', async (_, hasTalk) => {
    const { tabs, layout, open, active } = createWindow();
    if (hasTalk) await open('s1', 'One');
    const before = active();
    // Makes the choice at once and hands back the function that takes the engine's verdict. That
    // function answers true if it led the user back, and false if there was nothing to undo.
    const choose = (profile: string) => tabs.tryProfile(() => tabs.handleSelectProfile(profile));
    choose('work')(false);
    await vi.advanceTimersByTimeAsync(0);
    // The run that was in front before is the one that returns, not a blank tab like it, and the
    // window's profile follows.
    expect([active()?.runId, active()?.profile, layout.profile]).toEqual([before?.runId, 'default', 'default']);
    expect(tabs.view().runs).toHaveLength(1);

    // Two choices are open at once. Refusing the first changes nothing, since the user is already
    // on the second. Refusing the second leads past 'work' to where it all began, 'default'.
    const [first, second] = [choose('work'), choose('other')];
    tabs.draftOf(active() as ChatRun).update({ text: 'Dear' }, 0);
    expect([first(false), active()?.profile]).toEqual([false, 'other']);
    expect([second(false), active()?.profile, layout.profile]).toEqual([true, 'default', 'default']);
    // The words typed under 'other' keep a tab of that profile beside the one that returned.
    // Without it, leading the user back would lose them.
    const typed = tabs.view().runs.find((run) => run.profile === 'other') as ChatRun;
    expect([tabs.draftOf(typed).read()?.text, active()?.sessionId]).toEqual(['Dear', before?.sessionId]);
  });

  test('gets no model that was chosen for another, which has it again', () => {
    const { tabs, active } = createWindow();
    const choices = { route: { provider: 'custom', model: 'mine', baseUrl: 'http://127.0.0.1/v1' }, folder: '/a' };
    Object.assign((active() as ChatRun).activity, { choices });
    const settle = tabs.tryProfile(() => tabs.handleSelectProfile('work'));
    expect(active()).toMatchObject({ profile: 'work', activity: { choices: { folder: '/a' } } });
    // A model with its provider belongs to the profile it was chosen for, so only the folder moves
    // on to 'work'. The route isn't lost: a refusal brings the first choices back whole.
    expect(active()?.activity.choices.route).toBeUndefined();
    settle(false);
    expect(active()).toMatchObject({ profile: 'default', activity: { choices } });
  });

  test('doesn’t lead back whoever has gone on since', async () => {
    const { tabs, open, active } = createWindow();
    const settle = tabs.tryProfile(() => tabs.handleSelectProfile('work'));
    // Opening a conversation makes the verdict stale. A refusal that arrives afterwards must not
    // pull the user away from it.
    await open('s1', 'One');
    expect([settle(false), active()?.title]).toEqual([false, 'One']);
  });
});

describe('a tab whose page was dropped', () => {
  // Six conversations are more than keep a page. The three used last, 'd', 'e' and 'f', stay
  // mounted; activating one of the others starts a read.
  async function sixTabs() {
    const window = createWindow();
    for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) await window.open(id);
    return window;
  }

  test('reads its history again', async () => {
    const { tabs, reads, runOf, active } = await sixTabs();
    expect(tabs.view().mounted.map((run) => run.title)).toEqual(['d', 'e', 'f']);
    void tabs.handleActivateRun(runOf('a'));
    // 'f' stays in front until the rows of 'a' are there. `restoringRunId` alone tells which tab
    // is on its way.
    expect([active()?.title, tabs.view().restoringRunId]).toEqual(['f', runOf('a')]);
    await reads.at(-1)?.answer(stored('a'));
    expect([active()?.title, active()?.seed?.length, tabs.view().restoringRunId]).toEqual(['a', 2, null]);
  });

  test('had no message of which nobody knows whether the engine has it', async () => {
    stubApi();
    const { tabs, open, runOf } = createWindow();
    await open('a');
    const outbox = tabs.outboxOf(runOf('a'));
    outbox.keep('sent', { text: 'Hello', attachments: [] });
    // The turn failed without anybody knowing whether the engine got the message. That doubt keeps
    // the page of 'a' mounted beside the three recent ones, because only a page looks for such a
    // message.
    outbox.carry('sent', { turnId: 't', userId: 'sent', startIndex: 0, status: 'failed', inDoubt: true });
    for (const id of ['b', 'c', 'd', 'e']) await open(id);
    expect(tabs.view().mounted.map((run) => run.title)).toEqual(['a', 'c', 'd', 'e']);
    outbox.release('sent');
    // Releasing the message by itself drops no page. Which runs are mounted is worked out again
    // when the runs or the active one change, so it takes another tab for 'a' to lose its page.
    await open('f');
    expect(tabs.view().mounted.map((run) => run.title)).toEqual(['d', 'e', 'f']);
  });

  test('had nothing that was sent and is no turn yet', async () => {
    const { tabs, open, active } = createWindow();
    await open('a');
    const { activity } = active() as ChatRun;
    // Written straight into the activity, which doesn't pass through the store. The count is
    // looked at when the next tab opens.
    activity.holdsPage = 1;
    for (const id of ['b', 'c', 'd', 'e']) await open(id);
    expect(tabs.view().mounted.map((run) => run.title)).toEqual(['a', 'c', 'd', 'e']);
  });

  test('takes what is typed while its history is read', async () => {
    const { tabs, reads, runOf, active } = await sixTabs();
    void tabs.handleActivateRun(runOf('a'));
    // The active tab is still 'f' here. The keys belong to the tab the user has chosen, so they
    // must turn up in the draft of 'a'.
    for (const key of 'Hi!') tabs.handleStrayKey(key);
    await reads.at(-1)?.answer(stored('a'));
    expect(tabs.draftOf(active() as ChatRun).read()?.text).toBe('Hi!');
  });

  test('isn’t read from an engine that doesn’t have it, and says whose it is', async () => {
    const { tabs, reads, layout, runOf, active } = await sixTabs();
    const own = layout.connection;
    layout.connection = { mode: 'local', identity: 'b' };
    await tabs.handleActivateRun(runOf('a'));
    await tabs.retryOnceReadable();
    // Six reads are those of the six openings: with 'b' connected neither the activation nor the
    // look again has asked the engine for anything.
    expect([reads.length, active()?.title]).toEqual([6, 'f']);
    expect(tabs.view().restoreError?.reason).toContain('connect to that engine again');
    // A copy with the same identity is enough to count as the engine of 'a'. No read is answered
    // after this, so the message has to go without waiting for history.
    layout.connection = { ...own };
    await tabs.retryOnceReadable();
    expect(tabs.view().restoreError).toBeNull();
  });

  test('is the connected engine’s once that goes on with it, as the same machine does at another address', async () => {
    const { tabs, layout, runOf } = await sixTabs();
    const areAway = () => ['e', 'f'].map((it) => tabs.isOfOtherEngine(runOf(it)));
    const home = layout.connection;
    layout.connection = { mode: 'local', identity: 'b' };
    // The run goes on while 'b' is connected, which makes it one of that engine's too. 'e' did
    // nothing there and stays foreign.
    tabs.handleRunResumed(runOf('f'));
    expect(areAway()).toEqual([true, false]);
    layout.connection = home;
    // Back on the first engine, 'f' counts as its own again: going on elsewhere added an engine to
    // the run and didn't take the first away.
    expect(areAway()).toEqual([false, false]);
  });

  test('says so when the store has lost it, and keeps its draft at hand', async () => {
    const { tabs, reads, runOf, active } = await sixTabs();
    void tabs.handleActivateRun(runOf('a'));
    await reads.at(-1)?.lack();
    await tabs.retryOnceReadable();
    // The tab comes to the front without its history, so that its draft can be reached. Looking
    // again doesn't clear the message, since the store did answer: it has no such conversation.
    expect([active()?.title, tabs.view().restoreError?.reason]).toEqual(['a', expect.stringContaining('no longer')]);
  });

  test('loses to a tab chosen meanwhile, even when its read fails', async () => {
    const { tabs, reads, runOf, active } = await sixTabs();
    void tabs.handleActivateRun(runOf('a'));
    // 'e' still has its page and needs no read, so the last read is that of 'a'. Its failure comes
    // after the user has turned elsewhere and must show no message.
    await tabs.handleActivateRun(runOf('e'));
    await reads.at(-1)?.fail();
    expect([active()?.title, tabs.view().restoreError, tabs.view().restoringRunId]).toEqual(['e', null, null]);
  });

  test('is stood in for by a blank tab when its neighbour closes', async () => {
    const { tabs, reads, runOf, active, titles } = await sixTabs();
    void tabs.handleActivateRun(runOf('a'));
    await reads.at(-1)?.answer(stored('a'));
    void tabs.closeTab(runOf('a'));
    // The neighbour 'b' has no page, and its history must be read first. A blank tab stands in
    // front meanwhile and vanishes once 'b' can be shown.
    expect(active()?.sessionId).toBeNull();
    await reads.at(-1)?.answer(stored('b'));
    expect([active()?.title, titles()]).toEqual(['b', ['b', 'c', 'd', 'e', 'f']]);
  });
});

describe('closing', () => {
  test('the last tab leaves a blank one of its profile', async () => {
    const { tabs, layout, active } = createWindow();
    tabs.handleSelectProfile('work');
    const before = active();
    await tabs.closeTab(before?.runId ?? '');
    expect(active()?.runId).not.toBe(before?.runId);
    expect([active()?.profile, layout.profile, tabs.view().runs.length]).toEqual(['work', 'work', 1]);
    // The activity of a closed tab refuses to be claimed, which tells whoever still holds it that
    // no work may begin there.
    expect(before?.activity.claim()).toBe(false);
  });

  test('asks about a message that the page has sent and not told of yet', async () => {
    const { tabs, active } = createWindow();
    const runId = active()?.runId ?? '';
    // The page reports no running turn, only other work. That counts as one running tab in the
    // question all the same, and the tab stays where it is until the answer.
    tabs.registerRunStop(runId, () => ({ running: false, otherWork: true, queuedIds: [] }));
    await tabs.closeTab(runId);
    expect([tabs.view().closeReview?.running, active()?.runId]).toEqual([1, runId]);
  });

  async function runningTab(stop: () => Promise<boolean> = async () => true) {
    const window = createWindow();
    await window.open('s1', 'One');
    const runId = window.runOf('One');
    // The tab is marked as loading while its page reports no work. The question about running work
    // in the tests below therefore comes from the tab's own mark.
    window.tabs.handleRunLoading(runId, true, true);
    window.tabs.registerRunStop(
      runId,
      () => ({ running: false, otherWork: false, queuedIds: [] }),
      () => stop,
    );
    // Each change needs the revision as it is now, so it is read anew for every text.
    const type = (text: string) => {
      const draft = window.tabs.draftOf(window.active() as ChatRun);
      draft.update({ text }, draft.read()?.revision ?? 0);
    };
    const confirm = (andStop = false) =>
      window.tabs.confirmClose(window.tabs.view().closeReview as CloseReview, andStop);
    return { ...window, runId, type, confirm };
  }

  test('asks about running work, once more about what was typed meanwhile, and never a third time', async () => {
    const { tabs, runId, type, confirm, active, titles } = await runningTab();
    await tabs.closeTab(runId);
    expect(tabs.view().closeReview).toMatchObject({ running: 1, drafts: 0 });
    type('wait');
    // The question named no draft, because there was none when it was put. Agreeing to it doesn't
    // cover 'wait', so a second one names the draft and the tab stays.
    await confirm();
    expect([tabs.view().closeReview?.drafts, active()?.runId]).toEqual([1, runId]);
    type('wait!');
    // A draft was named in the second question, so changing it further doesn't ask again. The run
    // remains in the list because its work goes on, while a blank tab is in front.
    await confirm();
    expect([tabs.view().closeReview, active()?.sessionId, titles()]).toEqual([null, null, ['One', '–']]);
    await tabs.handleResumeSession('s1');
    // The same run comes back, since it was only out of sight. The draft that the user agreed to
    // lose is gone from it.
    expect([active()?.runId, active()?.draftOccupied]).toEqual([runId, false]);
  });

  test('asks once, though a new chat gets its conversation while the question stands', async () => {
    const { tabs, active } = createWindow();
    const { runId = '', activity } = active() ?? {};
    const stopped: string[] = [];
    let turn = 'none yet';
    // Notes the turn at the time it is called, not when the stop is carried out. Finding 'the
    // first' in `stopped` means that the stop was captured after the conversation had begun, and
    // not when the question was put.
    const captureStop = () => {
      const running = turn;
      return async () => stopped.push(running) > 0;
    };
    tabs.registerRunStop(runId, () => ({ running: true, otherWork: false, queuedIds: [] }), captureStop);
    tabs.handleRunLoading(runId, true);
    await tabs.closeTab(runId);
    // The new chat becomes a conversation while the user is still deciding. That changes the run,
    // but it is the same work, so the answer must close the tab without another question.
    activity?.claim();
    tabs.handleRunSessionId(runId, 's1');
    turn = 'the first';
    await tabs.confirmClose(tabs.view().closeReview as CloseReview, true);
    expect([tabs.view().closeReview, stopped]).toEqual([null, ['the first']]);
  });

  test('with a stop can’t be dismissed while it waits, and leaves nothing in the background', async () => {
    const stopped = Promise.withResolvers<boolean>();
    const { tabs, runId, confirm, titles } = await runningTab(() => stopped.promise);
    await tabs.closeTab(runId);
    const done = confirm(true);
    // The stop is already under way, so dismissing has no effect until it is settled.
    tabs.cancelClose();
    expect(tabs.view().closeReview).not.toBeNull();
    tabs.handleRunLoading(runId, false, true);
    stopped.resolve(true);
    await done;
    // Only a blank tab is left. A run closed with a stop doesn't live on unseen, as one does that
    // was closed to finish by itself.
    expect(titles()).toEqual(['–']);
  });

  test('many takes those to the right, or those whose conversation has ended', async () => {
    stubApi({ isFinishedHistory: (id: string) => id === 'a' });
    const { tabs, open, runOf, titles } = createWindow();
    for (const id of ['a', 'b', 'c']) await open(id);
    // The batch is counted from 'b': 'c' on its right goes and 'a' stays. The second batch then
    // takes 'a', the only conversation that the stub calls finished, although the same tab is
    // named.
    await tabs.closeBatch('right', runOf('b'));
    expect(titles()).toEqual(['a', 'b']);
    await tabs.closeBatch('ended', runOf('b'));
    expect(titles()).toEqual(['b']);
  });
});

// The widths add up to 500 and just fit into 500. In 450 they don't: the active tab needs 200, and
// with 70 taken off as well 180 remain, enough for one more of 100. Without the 70 there would be
// 250, and two would fit. In 60 not even the active tab fits, yet it is the one shown.
test.each([
  ['all fit', 0, 500, [0, 1, 2, 3]],
  ['the active one takes the last place', 3, 450, [0, 3]],
  ['there is room for none', 2, 60, [2]],
])('the tabs in sight when %s', (_, active, width, places) => {
  expect([...visiblePlaces(4, active, tabLimit([100, 100, 100, 200], active, width, 70))]).toEqual(places);
});

test('a tab closed into the background goes once its work is over, and comes back when it is opened', async () => {
  const { tabs, open, runOf, titles, active } = createWindow();
  await open('s1', 'One');
  await open('s2', 'Two');
  // This record grows old as the run changes, but its activity is one object that later records
  // share. That is why the flag can be set and read through it to the end of the test.
  const one = tabs.view().runs.find((run) => run.title === 'One');
  tabs.handleRunLoading(runOf('One'), true, true);
  if (one) one.activity.backgroundClosed = true;
  await tabs.handleResumeSession('s1');
  expect([active()?.title, one?.activity.backgroundClosed]).toEqual(['One', false]);
  if (one) one.activity.backgroundClosed = true;
  // The report that the work is over removes the run, since no tab was waiting for it any more.
  tabs.handleRunLoading(runOf('One'), false, true);
  expect(titles()).toEqual(['Two']);
});

describe('what the user hasn’t seen', () => {
  async function twoTabs() {
    const window = createWindow();
    const { tabs, open, runOf } = window;
    await open('s1', 'One');
    await open('s2', 'Two');
    // Puts 'Two' before the user's eyes; 'One' stays a tab that nobody is looking at.
    tabs.handleInSight(runOf('Two'));
    const marks = () => Object.fromEntries(sessionMarks(tabs.view().runs, tabs.view().unseenSessions));
    const said = () => tabs.news.get().map(({ text }) => text);
    return { ...window, marks, said };
  }

  test('is marked until it is looked at, and said by name; what is in sight is said itself', async () => {
    const { tabs, runOf, marks, said } = await twoTabs();
    for (const title of ['One', 'Two']) tabs.handleRunAsks(runOf(title), `${title}?`);
    expect(marks()).toEqual({ s1: 'asking', s2: 'asking' });
    for (const title of ['One', 'Two']) tabs.handleRunAsks(runOf(title), undefined);
    // Both questions are withdrawn. 'Two' was in sight and loses its mark, while 'One' keeps one,
    // because the user never saw that it had asked.
    expect(marks()).toEqual({ s1: 'unseen' });
    for (const title of ['One', 'Two']) tabs.handleRunEnded(runOf(title), `${title}.`);
    // A run out of sight is announced by its title and a general word, as its own text would come
    // without context. One in sight is announced by that text alone.
    expect(said()).toEqual(['One: Needs you', 'Two?', 'One: Not seen yet', 'Two.']);
    tabs.handleInSight(runOf('One'));
    expect(marks()).toEqual({});
  });

  test('stays marked when its tab goes, until the conversation is opened again', async () => {
    const { tabs, open, runOf, marks } = await twoTabs();
    tabs.handleRunEnded(runOf('One'), 'Done');
    await tabs.closeTab(runOf('One'));
    // The run is gone and with it its own mark. The conversation's id has moved to
    // `unseenSessions`, from which the list of conversations can still be marked.
    expect(marks()).toEqual({ s1: 'unseen' });
    await open('s1', 'One');
    tabs.handleInSight(runOf('One'));
    expect(marks()).toEqual({});
  });
});

test('a deleted conversation takes its active tab along, but not one of an earlier connection', async () => {
  const { tabs, open, layout, titles, runOf } = createWindow();
  await open('s1', 'Old');
  // From here on two tabs carry the id 's1', one for each engine. Only the one of the connected
  // engine may be asked about or closed.
  layout.connection = { mode: 'local', identity: 'b' };
  await open('s1', 'New');
  expect(tabs.isDeletingBusySession('s1', 'default')).toBe(false);
  tabs.handleRunLoading(runOf('New'), true);
  expect(tabs.isDeletingBusySession('s1', 'default')).toBe(true);
  tabs.handleSessionDeleted('s1', 'default');
  // The deleted tab was in front, so a blank one takes its place. The tab of the earlier
  // connection keeps a conversation that wasn't touched.
  expect(titles()).toEqual(['Old', '–']);
});

test('the tabs of a profile go before its deletion, and come back with what they held if the engine keeps it', async () => {
  const { tabs, open, titles, active } = createWindow();
  await open('s1', 'One');
  tabs.draftOf(active() as ChatRun).update({ text: 'Half a' }, 0);
  // The first round has the engine keep the profile, so the second finds tab and draft as before
  // and can let them go for good.
  for (const [isGone, left] of [
    [false, ['One', '–']],
    [true, ['–']],
  ] as const) {
    const { activity } = tabs.view().runs.find(({ title }) => title === 'One') as ChatRun;
    const settle = tabs.closeTabsOfProfile('default');
    // The tabs go before the engine has answered, and their activity can't be claimed meanwhile,
    // so no work begins for a profile that may be about to vanish. What they hold is kept until
    // the verdict.
    expect([titles().includes('One'), activity.claim()]).toEqual([false, false]);
    settle(isGone);
    expect(titles().sort()).toEqual(left);
    const back = tabs.view().runs.find(({ title }) => title === 'One');
    expect(back && [tabs.draftOf(back).read()?.text, back.activity.claim()]).toEqual(
      isGone ? undefined : ['Half a', true],
    );
  }
});

test('a page’s activity report settles what nobody knew after a restore', async () => {
  const { tabs, open, runOf, active } = createWindow();
  await open('s1', 'One');
  // The last argument tells whether the page knows what is going on. While it doesn't, 'not
  // loading' proves nothing and closing stays uncertain.
  tabs.handleRunLoading(runOf('One'), false, false);
  expect(active()?.closeUnknown).toBe(true);
  tabs.handleRunLoading(runOf('One'), false, true);
  expect(active()?.closeUnknown).toBe(false);
});

test('what a page was at when it failed to draw is left to the next one, until that works itself', async () => {
  const { tabs, open, runOf, active } = createWindow();
  await open('s1', 'One');
  tabs.handleRunBroken(runOf('One'));
  // Nothing was under way when the page broke, so there is nothing to hand on.
  expect(active()?.cutOff).toBeFalsy();
  tabs.handleRunLoading(runOf('One'), true, true);
  tabs.handleRunBroken(runOf('One'));
  // The next page begins by reporting no work. That report must not wipe out `cutOff`, which only
  // work of its own does.
  tabs.handleRunLoading(runOf('One'), false);
  expect(active()).toMatchObject({ loading: false, cutOff: true });
  tabs.handleRunLoading(runOf('One'), true);
  expect(active()?.cutOff).toBeFalsy();
});

test('after an import a tab shows what is stored now, and is still the one of its conversation', async () => {
  const { tabs, reads, layout, open } = createWindow();
  await open('kept');
  await open('vanished');
  // A copy of the connection, with the same identity: it is still the same engine, and the tabs
  // remain its own.
  layout.connection = { ...layout.connection };
  void tabs.handleHistoryReplaced('other');
  void tabs.handleHistoryReplaced('default');
  // The first two reads came from opening the tabs. The import for 'other' adds none, and the one
  // for 'default' reads both tabs, also the one that isn't in front.
  expect(reads.slice(2).map(({ sessionId }) => sessionId)).toEqual(['kept', 'vanished']);
  await reads[2]?.answer(stored('As it was'));
  await reads[3]?.answer([]);
  const [kept, vanished] = tabs.view().runs;
  expect(kept).toMatchObject({ revivals: 1, seed: [{ content: 'As it was' }, {}] });
  // An answer without rows doesn't revive the tab, so it goes on showing what it had.
  expect(vanished?.revivals).toBeUndefined();
  await tabs.handleResumeSession('kept');
  expect(tabs.view().activeRunId).toBe(kept?.runId);
});

test('what an account had typed stands in its chats again, and is forgotten once the user empties them; a password is kept nowhere', async () => {
  const noteDrafts = vi.fn();
  const choices = { route: { provider: 'custom', model: 'mine', baseUrl: 'http://127.0.0.1/v1' }, folder: '/a' };
  const keptDrafts = () => [{ profile: 'default', sessionId: null, draft: 'half a thought', choices }];
  stubApi({ keptDrafts, noteDrafts });
  const { tabs } = createWindow();
  await tabs.reopenTabs();
  const run = tabs.view().runs.at(-1);
  const draft = run && tabs.draftOf(run);
  expect([draft?.read()?.text, run?.activity.choices]).toEqual(['half a thought', choices]);
  // A change to words that are already there is handed on after a delay, so the clock has to
  // advance before the stub can be asked.
  draft?.update({ text: 'half a thought more' }, draft.read()?.revision ?? 0);
  await vi.advanceTimersByTimeAsync(1000);
  expect(noteDrafts.mock.lastCall).toMatchObject([[{ draft: 'half a thought more', choices }]]);
  expect(tabs.unsentDrafts()).toMatchObject([{ text: 'half a thought more' }]);
  draft?.update({ text: 'a password' }, draft.read()?.revision ?? 0);
  draft?.withhold();
  await vi.advanceTimersByTimeAsync(1000);
  // `lastCall` is the list of arguments, so [[]] is one argument, an empty list of drafts. A
  // withheld text must be missing from the session's storage as well.
  expect([noteDrafts.mock.lastCall, sessionStorage.getItem('open-tabs')]).toEqual([
    [[]],
    expect.not.stringContaining('password'),
  ]);
  // The draft is still named, because it would be lost, but without its words.
  expect(tabs.unsentDrafts()).toMatchObject([{ text: '' }]);
  draft?.update({ text: '' }, draft.read()?.revision ?? 0);
  await vi.advanceTimersByTimeAsync(1000);
  expect(noteDrafts.mock.lastCall).toEqual([[]]);

  // The first letter in an empty field is told to the tabs at once.
  draft?.update({ text: 'a password', mayBeSecret: true }, draft.read()?.revision ?? 0);
  await vi.advanceTimersByTimeAsync(1000);
  // Looks through all calls and not just the last one, since a later call would hide an earlier
  // one that had carried the text.
  expect(JSON.stringify(noteDrafts.mock.calls)).not.toContain('a password');
});

test('what was typed for an engine that isn’t connected now keeps its tab, and is named before it would be lost', async () => {
  const { tabs, open, titles } = createWindow();
  const [run] = tabs.view().runs;
  const text = () => run && tabs.draftOf(run).read()?.text;
  // The two engines are told apart by the objects themselves; that both are empty doesn't matter.
  const [here, there] = [{}, {}];
  tabs.drafts.identifyConnection(here);
  if (run) tabs.draftOf(run).update({ text: 'half a thought' }, 0);
  tabs.drafts.changeConnection(there);
  // The field looks empty under the other engine, yet closing asks, because the words left for the
  // first engine would go with the tab.
  expect([text(), run && tabs.decideClose(run).single]).toEqual(['', 'confirm']);
  await open('Taxes');
  expect(titles()).toEqual(['–', 'Taxes']);
  // `text` is what stands in the field now, and `words` names what isn't visible there.
  expect(tabs.unsentDrafts()).toEqual([{ words: 'half a thought', text: '' }]);
  tabs.drafts.changeConnection(here);
  expect([text(), tabs.unsentDrafts()]).toMatchObject(['half a thought', [{ text: 'half a thought' }]]);
});

test('what was typed for one engine gets a tab of its own once its chat begins on another', () => {
  const { tabs, layout } = createWindow();
  const scopes = { a: {}, b: {} };
  // The tabs ask for the connection, while the drafts have to be told of it. Both must change
  // together, or words would be filed under the wrong engine.
  const connect = (identity: 'a' | 'b') => {
    layout.connection = { mode: 'local', identity };
    tabs.drafts.changeConnection(scopes[identity]);
  };
  const fields = () =>
    tabs.view().runs.map((run) => [run.sessionId, tabs.draftOf(run).read()?.text, run.activity.choices]);
  connect('a');
  const [run] = tabs.view().runs as [ChatRun];
  tabs.draftOf(run).update({ text: 'half a thought' }, 0);
  run.activity.choices.folder = '/here';
  connect('b');
  // Choices belong to an engine as the words do: the folder chosen on 'a' doesn't show on 'b'.
  expect(fields()).toEqual([[null, '', {}]]);
  tabs.handleRunLoading(run.runId, true, true);
  tabs.handleRunSessionId(run.runId, 'far');
  connect('a');
  // The run has become the conversation 'far' of engine 'b' and can no longer serve as the new
  // chat of 'a'. The words and the folder left there move to a fresh tab.
  expect(fields()).toEqual([
    ['far', '', {}],
    [null, 'half a thought', { folder: '/here' }],
  ]);
  expect(tabs.unsentDrafts()).toMatchObject([{ text: 'half a thought' }]);
});

test('what was chosen for a new chat is kept with what was typed and sent for its engine, and with nothing else', async () => {
  const noteDrafts = vi.fn();
  const keepMessage = vi.fn();
  stubApi({ keptDrafts: () => [], noteDrafts, keepMessage });
  const { tabs } = createWindow();
  await tabs.reopenTabs();
  const [here, there] = [{}, {}];
  tabs.drafts.identifyConnection(here);
  const [run] = tabs.view().runs as [ChatRun];
  run.activity.choices.folder = '/here';
  // Sent while `here` is connected, so the message has to keep the folder chosen there, whatever
  // is connected when it is written down again.
  tabs.outboxOf(run.runId).keep('sent', { text: 'Hello', attachments: [] });
  tabs.drafts.changeConnection(there);
  tabs.draftOf(run).update({ text: 'half a thought' }, 0);
  // No timer runs between this event and the checks, so both the draft and the sent message must
  // be noted at once.
  raise('chat-choice-made');
  const typed = expect.objectContaining({ draft: 'half a thought', choices: {} });
  expect(noteDrafts.mock.lastCall).toEqual([[typed]]);
  expect(keepMessage.mock.lastCall).toMatchObject([{ id: 'sent', choices: { folder: '/here' } }]);
  tabs.drafts.changeConnection(here);
  expect(run.activity.choices).toEqual({ folder: '/here' });
});

test('what is typed under another engine’s conversation is kept as a new chat, as the question before a sign-out takes it', async () => {
  const noteDrafts = vi.fn();
  stubApi({ keptDrafts: () => [], noteDrafts });
  const { tabs, open, layout, active } = createWindow();
  await tabs.reopenTabs();
  await open('far', 'Taxes');
  // The conversation was opened on the first engine. With 'b' connected, what is typed in its tab
  // can't be kept under the id 'far', which 'b' may not know, so it is noted with `sessionId:
  // null`.
  layout.connection = { mode: 'local', identity: 'b' };
  tabs.draftOf(active() as ChatRun).update({ text: 'words I need' }, 0);
  await vi.advanceTimersByTimeAsync(1000);
  const typed = { profile: 'default', sessionId: null, draft: 'words I need', choices: {}, active: true };
  expect(noteDrafts.mock.lastCall).toEqual([[typed]]);
  expect(JSON.parse(sessionStorage.getItem('open-tabs') ?? '')).toEqual({ engine: 'b', open: [typed] });
  expect(tabs.unsentDrafts()).toMatchObject([{ text: 'words I need' }]);
});

test('files that nobody kept are named to whoever finds the text again, or finds none', async () => {
  const noteDrafts = vi.fn();
  const typed = { profile: 'default', sessionId: null };
  const keptDrafts = () => [
    { ...typed, draft: 'See the file', files: ['sales.csv'] },
    { ...typed, draft: '', files: ['lake.png'] },
  ];
  stubApi({ keptDrafts, noteDrafts });
  const { getByText, unmount } = render(createElement(Toasts, { closeLabel: '' }));
  onTestFinished(unmount);
  const { tabs } = createWindow();
  await act(tabs.reopenTabs);
  // getByText throws if nothing matches, so this line is a check: one message names the files of
  // both drafts.
  getByText(/: sales\.csv, lake\.png$/);
  // Only the draft with words gets a tab. The other had nothing but a file that is no longer
  // there, so a tab for it would be empty.
  expect(tabs.view().runs.map((run) => tabs.draftOf(run).read()?.text)).toEqual(['', 'See the file']);
  // Told once: the next start knows nothing of the picture.
  expect(noteDrafts.mock.calls).toEqual([[[expect.objectContaining({ draft: 'See the file' })]]]);

  const run = tabs.view().runs.at(-1);
  const draft = run && tabs.draftOf(run);
  const again = { id: 'f', kind: 'text-file', name: 'sales.csv', mime: '', size: 1, text: 'a' } as const;
  draft?.update({ attachments: [again] }, draft.read()?.revision ?? 0);
  await vi.advanceTimersByTimeAsync(1000);
  // Once the file is attached again, its name is noted with the draft, though never its content,
  // which is what the next start will need to name it.
  expect(noteDrafts.mock.lastCall).toMatchObject([[{ draft: 'See the file', files: ['sales.csv'] }]]);
});

test('a text that was only filled in is not lost with its tab, until the user changes it', () => {
  const { tabs } = createWindow();
  const [run] = tabs.view().runs;
  const draft = run && tabs.draftOf(run);
  const asked = () => [run && tabs.decideClose(run).single, tabs.unsentDrafts().length];
  // Filled in by the program, the text counts as nobody's work: closing doesn't ask and nothing is
  // listed as unsent. The first change by the user turns all of it into a draft.
  draft?.prepare('Sum up: ', draft.read()?.revision ?? 0);
  expect(asked()).toEqual(['direct', 0]);
  draft?.update({ text: 'Sum up: my notes' }, draft.read()?.revision ?? 0);
  expect(asked()).toEqual(['confirm', 1]);
});
