/*
 * Runs real tabs against a stubbed API and checks how messages left by an earlier page return to
 * their chats' drafts, which tab ends up in front, and when the messages are released. `start`
 * sets up what was left, what is read and which drafts were kept; a test then acts on the tabs,
 * calls `giveBackUnsent` and compares the rows of `drafts()`. Where kept drafts matter,
 * `reopenTabs` has to come first, so that the messages find the tab that already holds their
 * words.
 */
import { expect, test, vi } from 'vitest';
import type { OpenTab } from '../../../shared/chat/open-tab.ts';
import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import { stubApi } from '../../api.fixture.ts';
import { raise } from '../../window-events.ts';
import type { ChatRun } from '../runs/index.ts';
import { type ChatTabs, createChatTabs } from './tabs.ts';

const stored = [{ kind: 'user' as const, id: 1, content: 'Earlier', timestamp: 50 }];
const note = { id: 'f', kind: 'text-file', name: 'a.txt', mime: '', size: 1, text: 'a' } as const;
/**
 * The text serves as the id too, so a release of `['First']` means the message that says First.
 * Without a `sessionId` in `more`, it belongs to a chat that was never stored.
 */
const sent = (runId: string, text: string, sentAt: number, more: Partial<KeptMessage> = {}): KeptMessage => ({
  id: text,
  runId,
  profile: 'default',
  sessionId: null,
  sentAt,
  text,
  place: { after: 0, taken: 0, known: [] },
  attachments: [],
  ...more,
});

/**
 * The same object for each call, so the identity is unchanged after the waits and `giveBackUnsent`
 * doesn't leave early.
 */
const connection = { mode: 'local', identity: 'a' } as const;

function start(left: KeptMessage[], whileRead = (_: ChatTabs) => {}, typed: OpenTab[] = []) {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  sessionStorage.clear();
  // Only the conversation `s` has stored messages and a title; another id gets empty answers.
  const { asked } = stubApi({
    takeOverMessages: () => left,
    keptDrafts: () => typed,
    getSessionMessagesSlice: (id: string) => ({ items: id === 's' ? stored : [] }),
    followSessions: ([id]: string[]) => (id === 's' ? [{ askedId: id, session: { id, title: 'Taxes' } }] : []),
    listSessions: () => [],
  });
  // The callback below names `tabs` inside its own initialiser, which works as long as history is
  // read after `createChatTabs` has returned.
  const tabs = createChatTabs({
    activeProfile: () => 'default',
    setActiveProfile: () => {},
    showChat: () => {},
    historyConnection: () => connection,
    latestSession: async (id) => id,
    async readHistory() {
      whileRead(tabs);
      return { items: stored };
    },
  });
  // A row holds the title or else the session id, whether the tab is in front, and the text of its
  // draft.
  const drafts = () =>
    tabs
      .view()
      .runs.map((run) => [
        run.title ?? run.sessionId,
        run.runId === tabs.view().activeRunId,
        tabs.draftOf(run).read()?.text,
      ]);
  return { tabs, drafts, asked };
}

test('what was lost stands in its chats again, and the last of them is shown', async () => {
  // Both messages of run `b` go to one tab and are joined by a blank line. The new chat takes the
  // blank tab the page began with, hence two rows and not three.
  const { tabs, drafts } = start([
    sent('a', 'New chat', 100, { attachments: [note] }),
    sent('b', 'First', 101, { sessionId: 's' }),
    sent('b', 'Second', 102, { sessionId: 's' }),
  ]);
  await tabs.giveBackUnsent();
  expect(drafts()).toEqual([
    [null, false, 'New chat'],
    ['Taxes', true, 'First\n\nSecond'],
  ]);
  const [first] = tabs.view().runs;
  expect(first && tabs.draftOf(first).read()?.attachments).toEqual([note]);
});

// Either act makes the first tab no longer blank: one gives it text, the other only raises the
// count of messages on their way. The returned chat then needs a tab of its own, which makes three
// rows.
test.each<[string, string, (tabs: ChatTabs, run: ChatRun) => unknown]>([
  ['begun to write', 'Typing', (tabs, run) => tabs.draftOf(run).update({ text: 'Typing' }, 0)],
  ['sent something', '', (_, run) => (run.activity.dispatching += 1)],
])('a user who has %s isn’t interrupted', async (_, text, act) => {
  const { tabs, drafts } = start([sent('a', 'New chat', 100), sent('b', 'First', 101, { sessionId: 's' })]);
  const [run] = tabs.view().runs;
  if (run) act(tabs, run);
  await tabs.giveBackUnsent();
  expect(drafts()).toEqual([
    [null, true, text],
    [null, false, 'New chat'],
    ['Taxes', false, 'First'],
  ]);
});

test('a user who begins to write while the chat is read stays where they are', async () => {
  // The hook types during the history read, after the messages were found but before their tab
  // could come to the front.
  const { tabs, drafts } = start([sent('b', 'First', 101, { sessionId: 's' })], ({ view, draftOf }) => {
    const [run] = view().runs;
    if (run) draftOf(run).update({ text: 'Ty' }, 0);
  });
  await tabs.giveBackUnsent();
  expect(drafts()).toEqual([
    [null, true, 'Ty'],
    ['Taxes', false, 'First'],
  ]);
});

test('a new chat comes back with the model and the folder that were chosen for it, and keeps the next choice too', async () => {
  const choices = { route: { provider: 'custom', model: 'own', baseUrl: '' }, folder: '/work' };
  // Choices keep `blankTab` from reusing the blank tab, since they can only be handed over when a
  // run's activity is created.
  const { tabs, drafts, asked } = start([sent('a', 'New chat', 100, { choices })]);
  await tabs.giveBackUnsent();
  expect(drafts()).toEqual([[null, true, 'New chat']]);
  const activity = tabs.view().runs[0]?.activity;
  expect(activity?.choices).toEqual(choices);
  // Changed in place, so the event below is what gets the message kept again with the new folder.
  if (activity) activity.choices.folder = null;
  raise('chat-choice-made');
  const kept = { id: 'New chat', isBack: true, choices: { ...choices, folder: null } };
  expect(asked).toHaveBeenLastCalledWith('keepMessage', [expect.objectContaining(kept)]);
});

test.each([null, 's'])(
  'what came back and was gone on with stands in its chat once, with its files, after the account was left (%s)',
  async (sessionId) => {
    const message = sent('a', 'Sent', 100, { sessionId, isBack: true, attachments: [note] });
    // The draft already holds the message's words in altered form, and `returned` ties the two
    // together. The message therefore adds its file but no text; otherwise "Sent" would stand in
    // the field twice.
    const typed = { profile: 'default', sessionId, draft: 'Sent, but changed\n\nPS: hurry', returned: ['Sent'] };
    const { tabs, drafts, asked } = start([message], undefined, [{ ...typed, active: true }]);
    await tabs.reopenTabs();
    await tabs.giveBackUnsent();
    // Rows without text are left out, so a blank tab beside this one doesn't matter.
    expect(drafts().filter(([, , text]) => text)).toEqual([[sessionId, true, typed.draft]]);
    const run = tabs.view().runs.at(-1) as ChatRun;
    expect(tabs.draftOf(run).read()?.attachments).toEqual([note]);
    raise('chat-choice-made');
    const noted = asked.mock.calls.filter(([name]) => name === 'noteDrafts');
    // At each moment: the account may be left before the message is read.
    for (const [, drafts] of noted) expect(drafts).toEqual([[expect.objectContaining(typed)]]);
    // Without this, the loop above would also pass if no drafts had been noted at all.
    expect(noted).not.toEqual([]);

    await tabs.closeViews([run.runId]);
    expect(asked).toHaveBeenCalledWith('releaseMessages', [['Sent']]);
  },
);

test('what came back and was sent again before its message was read isn’t given back', async () => {
  const typed = { profile: 'default', sessionId: null, draft: 'Sent', returned: ['Sent'] };
  const { tabs, drafts, asked } = start([sent('a', 'Sent', 100, { isBack: true })], undefined, [typed]);
  await tabs.reopenTabs();
  const run = tabs.view().runs.at(-1) as ChatRun;
  // The tab is still known as the holder of the message but has no content now, so the message
  // counts as over and is released instead of returned.
  tabs.draftOf(run).update({ text: '' }, 1);
  await tabs.giveBackUnsent();
  expect(drafts().map(([, , text]) => text)).toEqual(['', '']);
  expect(asked).toHaveBeenCalledWith('releaseMessages', [['Sent']]);
});

test('a message doesn’t wait for a store that somebody else writes to', async () => {
  const { tabs, drafts } = start([sent('b', 'First', 101, { sessionId: 's' })]);
  // This promise never settles, so the draft only comes back because `giveBack` races it against a
  // pause of 1000 ms.
  window.ostrelAPI.withdrawSessionLocalErrors = () => new Promise(() => {});
  await tabs.giveBackUnsent();
  expect(drafts()).toEqual([['Taxes', true, 'First']]);
});

test('a tab takes what it sent along when it is closed', async () => {
  const { tabs, asked } = start([sent('b', 'First', 101, { sessionId: 's' })]);
  await tabs.giveBackUnsent();
  // Giving back doesn't release: the message stays in the tab's outbox until the tab is closed.
  expect(asked).not.toHaveBeenCalledWith('releaseMessages', expect.anything());
  await tabs.closeViews([tabs.view().activeRunId]);
  expect(asked).toHaveBeenCalledWith('releaseMessages', [['First']]);
});
