/*
 * Tests the workspace together with the draft scopes, the page stack, the page focus and the
 * question before quitting. A workspace test stubs the window's API first, because
 * `createWorkspace` takes hold of it once, at its creation. `follow` then starts the reads and
 * listeners, `settle` lets the answers arrive, and the test looks at the view or the tabs. What
 * `follow` returns goes to `onTestFinished`, so that the keys and quit questions of one workspace
 * don't reach the next test.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { useRef, useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { stubApi } from '../../api.fixture.ts';
import { fetched } from '../../fetched.tsx';
import { type Ending, mayQuit, QuitQuestion } from '../../quitting/index.ts';
import { createDraftScopes, isTransportChange } from './draft-scopes.ts';
import { usePageFocus } from './page-focus.ts';
import { PageStack } from './page-stack.tsx';
import { createWorkspace, type WorkspaceView } from './workspace.ts';

/**
 * An empty async `act` lets promises that are already resolved run on, with the React updates they
 * cause. It doesn't wait for timers.
 */
const settle = () => act(async () => {});
/**
 * The cast lets a test name just the fields that matter to it.
 */
const config = (fields: Partial<PublicConnectionConfig>) =>
  ({ mode: 'local', identityRevision: 'r1', remoteUrl: '', ...fields }) as PublicConnectionConfig;
const atlas = config({ mode: 'remote', remoteUrl: 'https://atlas', identityRevision: 'r2' });

test('a connection brings its own drafts back; one that can’t be told from others never does', () => {
  const scopeOf = createDraftScopes();
  // One `scopeOf` serves the whole test, since it is what remembers the scopes given out. `toBe`
  // compares the scope itself, so an equal copy wouldn't pass.
  const first = scopeOf(atlas);
  expect(scopeOf(config({}))).not.toBe(first);
  expect(scopeOf({ ...atlas })).toBe(first);
  expect(scopeOf({ ...atlas, remoteUrl: 'https://other' })).not.toBe(first);
  expect(scopeOf({ ...atlas, identityRevision: 'r9' })).toBe(first); // it has got another key
  // With an empty revision even two equal configurations get a scope each.
  expect(scopeOf({ ...atlas, identityRevision: '' })).not.toBe(scopeOf({ ...atlas, identityRevision: '' }));
});

// The last column is the expected answer. `onConnectionChanged` goes by it: on true the drafts
// keep their scope and just their preparations are dropped, on false the scope is looked up anew.
// So a change of road together with another address must give false.
test.each([
  ['another road to the same engine', { remoteChatTransport: 'legacy' }, true],
  ['another engine by another road', { remoteChatTransport: 'legacy', remoteUrl: 'https://b' }, false],
  ['the same settings again', {}, false],
] as const)('%s', (_, change, only) => expect(isTransportChange(atlas, { ...atlas, ...change })).toBe(only));

test('a change that was heard is newer than the first answer', async () => {
  const first = Promise.withResolvers<unknown>();
  const { tell } = stubApi({ getConnectionConfig: () => first.promise, listProfiles: () => [] });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  // The change is told while the first read is still open, so `known` is set by the time that
  // `readConnection` gets its answer, and the answer is dropped.
  tell('onConnectionConfigChanged', atlas);
  first.resolve(config({}));
  await settle();
  // Had the late answer counted, this would be "local" and "r1". The revision is 1 because the
  // change that was heard raises it, and a first read doesn't.
  expect(workspace.get()).toMatchObject({ mode: 'remote', identity: 'r2', revision: 1 });
});

test('the engine’s profile is taken over at the start, but not from a user who has begun', async () => {
  const profiles = [{ id: 'default' }, { id: 'research', isActive: true }];
  const answer = Promise.withResolvers<unknown>();
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => profiles });
  const fresh = createWorkspace();
  onTestFinished(fresh.follow());
  await settle();
  expect(fresh.get().activeProfile).toBe('research');

  // `fresh` keeps the API of the first stub; `busy` is made after this one and gets the list that
  // is held back.
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => answer.promise });
  const busy = createWorkspace();
  onTestFinished(busy.follow());
  // Must come before the list is answered: the new chat is what marks the user as having begun.
  busy.tabs.handleNewChat();
  answer.resolve(profiles);
  await settle();
  expect(busy.get().activeProfile).toBe('default');
});

// Each `start` makes a new workspace over the same storage, as a new start of the window would.
// The steps go through the branches of `firstProfile`: nothing chosen yet, a kept choice, a kept
// choice that is gone, and an engine whose own profile has changed.
test('the window begins with the profile that it showed last, until the engine gets another one', async () => {
  const profiles = ['default', 'research', 'work'].map((id) => ({ id, isActive: id === 'research' }));
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => profiles, dataRootTag: 'guest' });
  async function start() {
    const workspace = createWorkspace();
    onTestFinished(workspace.follow());
    await settle();
    return workspace;
  }
  const first = await start();
  expect(first.get().activeProfile).toBe('research');
  first.tabs.handleSelectProfile('default');
  // The choice is written down only after the profiles have been read again, so the next start has
  // to wait for that.
  await settle();
  const second = await start();
  // Kept are "default" as shown and "research" as the engine's. The engine's is still the same, so
  // the shown one counts.
  expect(second.get().activeProfile).toBe('default');
  second.tabs.handleSelectProfile('work');
  await settle();
  expect((await start()).get().activeProfile).toBe('work');
  // Takes "work" out of the list. It was the one shown last, so the engine's "research" is used,
  // and this start notes "research" as shown.
  profiles.splice(2);
  expect((await start()).get().activeProfile).toBe('research');
  // "research" is still in the list and was shown last, but the engine's own is now "default"
  // where "research" was noted, so the kept choice no longer counts.
  profiles.splice(0, 2, { id: 'default', isActive: true }, { id: 'research', isActive: false });
  expect((await start()).get().activeProfile).toBe('default');
});

// The engine refuses at once, but `switchProfile` waits in `afterTyping` before it goes back. The
// clock is faked to set the pauses between keys exactly.
test('the window leaves a refused profile only once nobody types', async () => {
  stubApi({ listProfiles: () => [{ id: 'default' }, { id: 'work' }], setActiveProfile: () => false });
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(<textarea />);
  const field = container.firstElementChild as HTMLTextAreaElement;
  field.focus();
  const workspace = createWorkspace();
  // Not awaited here: it is answered only when the typing has ended, which the steps below bring
  // about.
  const refusal = workspace.switchProfile('work');
  // Pauses of 900 ms are too short to count as the end of typing, and each input starts the wait
  // again.
  for (const value of ['Dear', 'Dear Ann']) {
    await vi.advanceTimersByTimeAsync(900);
    fireEvent.input(field, { target: { value } });
  }
  await vi.advanceTimersByTimeAsync(900);
  // Characters are looked for in a list.
  fireEvent.input(field, { target: { value: 'Dear Ann, ni' }, isComposing: true });
  // Far longer than the pauses before, yet the profile stays, because a composition is still open.
  await vi.advanceTimersByTimeAsync(4000);
  expect(workspace.get().activeProfile).toBe('work');
  fireEvent.compositionEnd(field);
  // After the composition has ended, 2000 ms without input are enough. The window is back on
  // "default", and the promise gives the reason as a string.
  await vi.advanceTimersByTimeAsync(2000);
  expect([workspace.get().activeProfile, await refusal]).toEqual(['default', expect.any(String)]);
});

test('profiles that couldn’t be read are soon read again, and the window begins with its own all the same', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // While this is undefined each reading fails; a later attempt sees whatever it holds by then.
  let listed: { id: string; isActive?: boolean }[] | undefined;
  const listProfiles = async () => {
    if (!listed) throw new Error('held');
    return listed;
  };
  stubApi({ getConnectionConfig: () => config({}), listProfiles });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  // The first attempts fail, but `decide` stays in place until a list can be read. That is why
  // "research" is still adopted after the next 1000 ms.
  await pass(500);
  listed = [{ id: 'default' }, { id: 'research', isActive: true }];
  await pass(1000);
  expect(workspace.get()).toMatchObject({ activeProfile: 'research', profiles: listed });

  const made = { id: 'new' };
  listed = undefined;
  // Resolves although the reading fails: the error is caught, and further attempts run on in the
  // background. The list shown until then is kept.
  await workspace.reloadProfiles();
  listed = [{ id: 'default' }, { id: 'research', isActive: true }, made];
  await pass(1000);
  // `made` is in the last list alone, so finding it proves that a later attempt was shown.
  expect(workspace.get().profiles).toContain(made);
});

test('whoever chooses a profile in the chat types there at once, and again after a refusal', async () => {
  let agrees = true;
  stubApi({ listProfiles: () => [{ id: 'default' }, { id: 'work' }], setActiveProfile: () => agrees });
  const { tabs, switchProfile } = createWorkspace();
  const focused: string[] = [];
  // Plays the part of a chat's input field: it reports itself ready for the active tab and notes
  // that tab's id whenever it is given the focus.
  const draw = () => {
    const { activeRunId } = tabs.view();
    tabs.handleInputReady(activeRunId, { focus: () => void focused.push(activeRunId) } as never);
    return activeRunId;
  };
  const first = draw();
  await vi.waitFor(() => expect(focused).toEqual([first]));
  // Gives the tab a conversation, so that it is no longer an empty chat when the profile changes.
  tabs.handleRunSessionId(first, 'talk');
  await switchProfile('work');
  const second = draw();
  await vi.waitFor(() => expect(focused).toEqual([first, second]));
  tabs.handleRunSessionId(second, 'work-talk');
  agrees = false;
  // Not awaited yet: the window shows the other profile before the engine has answered, and `draw`
  // must see the tab of that moment.
  const refused = switchProfile('default');
  const third = draw();
  await refused;
  // The refusal leads back to the second tab, which is focused again through the handle it gave
  // before, without another `draw`.
  await vi.waitFor(() => expect(focused).toEqual([first, second, third, second]));
});

test('a profile is left when the next engine lacks it, but not when that one can’t be asked', async () => {
  // A variable function, so that the same stub can answer, fail and answer differently as the
  // engine changes.
  let listed: () => unknown = () => [{ id: 'default' }, { id: 'research', isActive: true }];
  const { tell } = stubApi({ getConnectionConfig: () => config({}), listProfiles: () => listed() });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  await settle();
  listed = () => Promise.reject(new Error('unreachable'));
  tell('onConnectionConfigChanged', atlas);
  await settle();
  // A list that can't be read says nothing of which profiles exist, so the decision waits and
  // "research" stays.
  expect(workspace.get().activeProfile).toBe('research');
  listed = () => [{ id: 'default' }];
  // Another revision starts a new reading, which replaces the pending decision and makes the
  // earlier attempts count no more. This list lacks "research", so the window goes to "default".
  tell('onConnectionConfigChanged', config({ mode: 'remote', identityRevision: 'r3' }));
  await settle();
  expect(workspace.get()).toMatchObject({ activeProfile: 'default', profiles: [{ id: 'default' }] });
});

test('a chat is another engine’s once that isn’t connected any more; a change of road or key is none of engine', async () => {
  const { tell } = stubApi({ getConnectionConfig: () => atlas, listProfiles: () => [] });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  await settle();
  const { tabs } = workspace;
  const { activeRunId } = tabs.view();
  // A tab without a conversation belongs to no engine yet.
  expect(tabs.isOfOtherEngine(activeRunId)).toBe(false);
  // The session id ties the tab to the engine that is connected now.
  tabs.handleRunSessionId(activeRunId, 'talk');
  tell('onConnectionConfigChanged', { ...atlas, remoteChatTransport: 'legacy' });
  expect(tabs.isOfOtherEngine(activeRunId)).toBe(false);
  tell('onConnectionConfigChanged', { ...atlas, identityRevision: 'r9' }); // another key
  expect(tabs.isOfOtherEngine(activeRunId)).toBe(false);
  // A local engine instead of the one at the address: now the conversation is foreign.
  tell('onConnectionConfigChanged', config({}));
  expect(tabs.isOfOtherEngine(activeRunId)).toBe(true);
  // A new session id is taken as one of the connected engine, so the tab belongs here again.
  tabs.handleRunSessionId(activeRunId, 'other');
  expect(tabs.isOfOtherEngine(activeRunId)).toBe(false);
});

/**
 * Counts the mountings of `Page`. The initializer of `useState` runs once for each, so the same
 * number means that the page was kept, and the next one that it was made anew. The test below
 * expects exact numbers, so another use of `Page` before it would shift them.
 */
let made = 0;
function Page({ profile }: { profile: string }) {
  const [number] = useState(() => ++made);
  return <p>{`${profile} ${number}`}</p>;
}

test('what was typed and not sent is asked about before Quorvel ends, unless something else keeps it', async () => {
  vi.useFakeTimers(); // or the tabs would be noted after the test's end
  sessionStorage.clear();
  const file = { id: 'f', kind: 'text-file', name: 'a.txt', mime: '', size: 1, text: 'a' } as const;
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => [], takeOverMessages: () => [] });
  const { tabs, follow } = createWorkspace();
  onTestFinished(follow());
  const { unmount } = render(<QuitQuestion />);
  onTestFinished(unmount);
  const [run] = tabs.view().runs;
  if (!run) throw new Error('no tab');
  // Passes the revision that was just read, or 0 for a draft that has none yet.
  const hold = (text: string, attachments: (typeof file)[] = []) =>
    tabs.draftOf(run).update({ text, attachments }, tabs.draftOf(run).read()?.revision ?? 0);
  // Tells whether the question came up. If it did, it is cancelled, and then the ending must be
  // refused; if it didn't, the ending must be allowed.
  const asks = async (ending: Ending) => {
    const outcome = mayQuit(ending);
    await settle();
    const question = screen.queryByRole('alertdialog');
    if (question) fireEvent.click(screen.getByRole('button', { name: '取消' }));
    expect(await outcome).toBe(question === null);
    await settle();
    return question !== null;
  };
  // One after the other, since each question has to be closed before the next ending is tried.
  const answers = async () => [await asks('quit'), await asks('restart'), await asks('sign-out')];
  expect(await answers()).toEqual([false, false, false]);
  // White space alone is nothing to lose.
  hold('\n');
  expect(await answers()).toEqual([false, false, false]);
  hold('Half a thought');
  // Signing out keeps words, so `draftsLostBy` passes over a draft with text. The other two
  // endings would lose it.
  expect(await answers()).toEqual([true, true, false]);
  // At sign-out the two rounds are caught in different places: a file without text by
  // `draftsLostBy`, a file beside text by `filesLostBy`.
  for (const text of ['', 'Half a thought']) {
    hold(text, [file]);
    expect(await answers()).toEqual([true, true, true]);
  }
  // The outbox now holds a message with the same text and file as the draft. As it keeps both, the
  // draft is no loss, whatever the ending.
  const place = { after: 0, taken: 0, known: [] };
  const sent = { id: 'm', runId: run.runId, profile: 'default', sessionId: null, sentAt: 1, place };
  tabs.outboxOf(run.runId).adopt([{ ...sent, text: 'It came back', attachments: [file] }]);
  hold('It came back', [file]);
  expect(await answers()).toEqual([false, false, false]);
});

test('the question before the end names helpers of one chat beside the answer of another', async () => {
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => [] });
  const { tabs, follow } = createWorkspace();
  onTestFinished(follow());
  onTestFinished(render(<QuitQuestion />).unmount);
  // The connection must have been read before the question: helpers are named only while the mode
  // is "local".
  await settle();
  const [helped] = tabs.view().runs;
  if (helped) helped.activity.awaitsHelpers = true;
  tabs.handleRunSessionId(tabs.view().activeRunId, 'talk');
  tabs.handleNewChat();
  // Reports a running answer that ends with the application. Without one `helpersLostBy` would be
  // silent, as it speaks only beside a lost answer.
  tabs.registerRunStop(tabs.view().activeRunId, () => ({
    running: true,
    otherWork: false,
    endsWithQuorvel: true,
    queuedIds: [],
  }));
  const outcome = mayQuit('quit');
  await settle();
  // The answers must be named before the helpers, the order in which `follow` registers the two.
  expect(screen.getByRole('alertdialog').textContent).toMatch(/回答.*后台/);
  fireEvent.click(screen.getByRole('button', { name: '取消' }));
  expect(await outcome).toBe(false);
});

test('a page keeps what it holds while hidden, and is made anew for another profile or connection', () => {
  const pages = [{ name: 'memory', labelKey: '', icon: 'gear', place: 'management', Page } as const];
  // A view with just the fields that the stack needs here; "memory" counts as visited throughout,
  // also while the chat is in front.
  const view = (fields: Partial<WorkspaceView>) =>
    ({
      page: 'memory',
      visited: ['memory'],
      activeProfile: 'a',
      mode: 'local',
      identity: 'r1',
      ...fields,
    }) as WorkspaceView;
  const { rerender } = render(<PageStack pages={pages} view={view({})} />);
  // `getByText` finds hidden elements too, so the page can be read while the chat is shown.
  const text = () => screen.getByText(/^[ab] \d$/).textContent;
  rerender(<PageStack pages={pages} view={view({ page: 'chat' })} />);
  expect(text()).toBe('a 1');
  // Going from "a 1" to "a 2" shows a new mounting for the other connection; the next step does
  // the same for the profile alone.
  rerender(<PageStack pages={pages} view={view({ mode: 'ssh', identity: 'r2' })} />);
  expect(text()).toBe('a 2');
  rerender(<PageStack pages={pages} view={view({ mode: 'ssh', identity: 'r2', activeProfile: 'b' })} />);
  expect(text()).toBe('b 3');
});

/**
 * Resolved by the test itself, so that the page's code arrives after the page was chosen.
 */
const code = Promise.withResolvers<() => React.ReactNode>();
const Late = fetched(() => code.promise);
function Stage({ page }: { page: string }) {
  const stage = useRef<HTMLElement>(null);
  usePageFocus(stage, page, () => {});
  return (
    <main ref={stage}>
      <div className="scroll" hidden={page !== 'board'}>
        <h1>Board</h1>
      </div>
      <div className="scroll" hidden={page !== 'late'}>
        <Late />
      </div>
    </main>
  );
}

test('whoever chooses a page comes to its heading, also when its code arrives late', async () => {
  const focused = () => document.activeElement?.textContent;
  const { rerender } = render(<Stage page="chat" />);
  // The first drawing takes the focus from nobody.
  expect(document.activeElement).toBe(document.body);
  rerender(<Stage page="board" />);
  expect(focused()).toBe('Board');
  // At this point the page has no heading yet, so the focus has to wait for the code.
  rerender(<Stage page="late" />);
  code.resolve(() => <h1>Late</h1>);
  await settle();
  expect(focused()).toBe('Late');
});

test('a conversation that is chosen before the connection is known opens', async () => {
  const first = Promise.withResolvers<unknown>();
  const items = [{ kind: 'user', id: 1, content: 'Hello', timestamp: 1 }];
  stubApi({
    getConnectionConfig: () => first.promise,
    listProfiles: () => [],
    getSessionMessagesSlice: () => ({ items }),
  });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  // Begun while the connection has no name yet. The first read fills the existing connection
  // record instead of putting another in its place, so this goes on.
  const opened = workspace.tabs.handleResumeSession('talk');
  first.resolve(config({}));
  await opened;
  const { runs, activeRunId } = workspace.tabs.view();
  expect(runs.find(({ runId }) => runId === activeRunId)?.sessionId).toBe('talk');
});

test('who goes to another page while a conversation is read stays there, and finds it open later', async () => {
  const read = Promise.withResolvers<unknown>();
  stubApi({
    getConnectionConfig: () => config({}),
    listProfiles: () => [],
    getSessionMessagesSlice: () => read.promise,
  });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  await settle();
  workspace.goTo('board');
  const opened = workspace.tabs.handleResumeSession('talk');
  // The chat comes to the front as soon as the conversation is chosen, before its messages are
  // read.
  expect(workspace.get().page).toBe('chat');
  // Leaving before the answer is the case in question: the late messages must fill the tab without
  // calling `goTo` again.
  workspace.goTo('schedules');
  read.resolve({ items: [{ kind: 'user', id: 1, content: 'Hello', timestamp: 1 }] });
  await opened;
  const { runs, activeRunId } = workspace.tabs.view();
  expect(runs.find(({ runId }) => runId === activeRunId)?.sessionId).toBe('talk');
  expect(workspace.get().page).toBe('schedules');
});

test('a chat that is closed and a new one opened in one breath: the closed one goes, the new one stays', async () => {
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => [] });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  await settle();
  const { tabs } = workspace;
  const closed = tabs.view().activeRunId;
  tabs.handleRunSessionId(closed, 'talk');
  // With Shift it isn't this command. Then with Caps Lock, and on a Hebrew keyboard.
  expect(fireEvent.keyDown(window, { key: 'W', code: 'KeyW', ctrlKey: true, shiftKey: true })).toBe(true);
  expect(tabs.view().activeRunId).toBe(closed);
  // A capital N without Shift stands for Caps Lock. The Hebrew letter is known by its `code`, the
  // place of the key.
  const keys = [{ key: 'w' }, { key: 'N' }, { key: 'ל', code: 'KeyK' }];
  // `fireEvent` returns false when `preventDefault` was called, that is, when the key was taken as
  // a command. Nothing is awaited between the keys, so each command must have worked before the
  // next one comes.
  for (const key of keys) expect(fireEvent.keyDown(window, { ...key, ctrlKey: true })).toBe(false);
  const { runs, activeRunId } = tabs.view();
  expect(runs.map(({ runId }) => runId)).not.toContain(closed);
  // No session id: this is the chat that N opened, not another one that was there before.
  expect(runs.find(({ runId }) => runId === activeRunId)).toMatchObject({ sessionId: null });
  expect(workspace.get().historyShown).toBe(true);
});

test('the key that closes a chat leads back to it from another page', async () => {
  stubApi({ getConnectionConfig: () => config({}), listProfiles: () => [] });
  const workspace = createWorkspace();
  onTestFinished(workspace.follow());
  await settle();
  const { activeRunId } = workspace.tabs.view();
  workspace.tabs.handleRunSessionId(activeRunId, 'talk');
  workspace.goTo('board');
  // Away from the chat the command calls `showActive` instead of `closeTab`, so the same tab must
  // still be the active one.
  fireEvent.keyDown(window, { key: 'w', ctrlKey: true });
  expect([workspace.get().page, workspace.tabs.view().activeRunId]).toEqual(['chat', activeRunId]);
});
