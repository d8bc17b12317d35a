/*
 * Drives the actions of a chat page, such as sending, stopping, redirecting and deciding, against
 * a faked connection. By default the dashboard transport takes each message and leaves its turn
 * running; where a test lets it answer false, the message goes by the legacy road, whose main
 * process `carrier` plays. Both roads share one transcript, store and activity, so a test can read
 * the rows and the loading state the same way for either. Promises that a test resolves by hand
 * set the order in which stops, answers and failures arrive.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { t } from '../../i18n/index.ts';
import { ContinuousChatBusyError } from '../failures/index.ts';
import { type ActiveTurnRef, asideRow, type ChatTurn, endOfTurnRows, isBubbleMessage } from '../rows/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import {
  createLegacyRoad,
  createTranscript,
  type DashboardTransportView,
  legacyAsks,
  type RedirectOutcome,
} from '../transport/index.ts';
import type { SendResult } from '../transport/types.ts';
import { type ChatActionDeps, createChatActions } from './actions.ts';
import { createPageStore } from './state.ts';

/** A chat page whose connection answers as the test says. */
function openPage(more: Partial<ChatActionDeps> = {}) {
  const activity = new ChatRunActivity();
  const activeTurn: ActiveTurnRef = { current: null };
  const transcript = createTranscript();
  const store = createPageStore(null);
  // The tests change these mocks after the page is open. That works because the actions get the
  // transport through a function that returns this same object.
  const transport = {
    enabled: true,
    sendMessage: vi.fn(async (): Promise<SendResult> => true),
    redirect: vi.fn(async (): Promise<RedirectOutcome> => 'redirected'),
    abort: vi.fn(async () => {}),
    // Takes the end of the whole transcript for the end of the turn, which holds as long as no
    // side answer stands below it.
    endOfBegunRows: () => transcript.rows().length,
    view: () => ({ approval: null }) as DashboardTransportView,
  };
  const enqueueMessage = vi.fn();
  const giveBack = vi.fn();
  // Gets the same activity, transcript and store as the actions below. With its own, a turn on
  // this road wouldn't show in what the tests read.
  const legacy = createLegacyRoad({
    runId: 'r',
    activity,
    transcript,
    chat: () => ({
      profile: 'default',
      sessionId: null,
      contextFolder: null,
      modelOverride: null,
      managedRelay: false,
    }),
    ...store,
    giveBack,
  });
  const actions = createChatActions({
    runId: 'r',
    activity,
    activeTurn,
    transcript,
    store,
    composer: () => null,
    transport: () => transport,
    legacy,
    sight: { lacks: () => undefined },
    // Read at each call, since the active turn changes while a test runs.
    turnUnderWay: () => activeTurn.current,
    checkModelHealth: async () => {},
    connected: async () => {},
    modelSettled: () => true,
    canStartModelRequest: () => true,
    carry: () => {},
    keepTyped: () => {},
    keepStop: () => {},
    callBack: () => [],
    giveBack,
    enqueueMessage,
    ...more,
  });
  // Gives each bubble as role, content and error, or "stopped", joined by blanks. A plain row
  // therefore ends in a blank, as in "user one ", and a failure without any answer has two in the
  // middle, as in "agent  no route".
  const read = () =>
    transcript
      .rows()
      .filter(isBubbleMessage)
      .map(({ role, content, error, interrupted }) =>
        [role, content, error ?? (interrupted ? 'stopped' : '')].join(' '),
      );
  const clear = () => transcript.update(() => []);
  return {
    ...actions,
    legacy,
    activity,
    activeTurn,
    store,
    transport,
    enqueueMessage,
    giveBack,
    read,
    clear,
    transcript,
  };
}

// The main process refuses to abort unless a test installs `carrier`, so a stop has to work
// without its help. Warnings are silenced because many cases fail on purpose.
beforeEach(() => {
  vi.stubGlobal('ostrelAPI', { abortChat: async () => Promise.reject(new Error('not-available')) });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

test('a sent message is the active turn until its answer ends; another one waits meanwhile', async () => {
  const { handleSend, activeTurn, store, enqueueMessage, activity, read } = openPage();
  // Empty input leaves neither a row nor an active turn; otherwise 'one' would have to wait.
  await handleSend('');
  await handleSend('one');
  await handleSend('two');
  expect(read()).toEqual(['user one ']);
  // `dispatching` is back at 0 while `loading` is still true: handing the message over is
  // finished, the answer isn't.
  expect([activeTurn.current?.status, store.get().loading, activity.dispatching]).toEqual(['running', true, 0]);
  expect(enqueueMessage.mock.calls).toEqual([['two', []]]);
});

test.each<[string, () => Promise<SendResult>, string]>([
  ['it fails', () => Promise.reject(new Error('no route')), 'no route'],
  [
    'nobody is signed in',
    () => Promise.reject(new Error('x login-required')),
    '尚未登录，这条消息没有发出。请先登录后重新发送。',
  ],
])('a message fails in the user’s sight when %s', async (_, answer, text) => {
  const { handleSend, transport, activeTurn, store, read } = openPage();
  transport.sendMessage.mockImplementation(answer);
  await handleSend('one');
  expect(read()).toEqual(['user one ', `agent  ${text}`]);
  expect([activeTurn.current, store.get().loading]).toEqual([null, false]);
});

test('a busy engine is the queue’s business', async () => {
  const { handleSend, transport, read } = openPage();
  transport.sendMessage.mockRejectedValue(new ContinuousChatBusyError());
  // Passed on to the caller instead of being shown as a failure, so no error row follows the
  // user's words.
  await expect(handleSend('one')).rejects.toThrow(ContinuousChatBusyError);
  expect(read()).toEqual(['user one ']);
});

test('what fails after the user changed, or while the tab closes, is told to nobody', async () => {
  const { handleSend, transport, changeIdentity, activity, read } = openPage();
  const close = () => {
    activity.closing = true;
  };
  for (const [index, leave] of [changeIdentity, close].entries()) {
    const { promise, reject } = Promise.withResolvers<SendResult>();
    transport.sendMessage.mockReturnValue(promise);
    const sent = handleSend('one');
    // The transport must have the message before the user leaves, or the late failure would have
    // nothing to come from.
    await vi.waitFor(() => expect(transport.sendMessage).toHaveBeenCalledTimes(index + 1));
    leave();
    reject(new Error('too late'));
    await sent;
  }
  expect(read()).toEqual(['user one ', 'user one ']);
  // `closing` is still set from the second round, so this message doesn't reach the transport and
  // the count stays at 2.
  await handleSend('after');
  expect(transport.sendMessage).toHaveBeenCalledTimes(2);
});

test('a stop ends the turn at once, whether the engine hears of it or not', async () => {
  const { handleSend, handleAbort, transport, activeTurn, store, read } = openPage();
  transport.abort.mockRejectedValue(new Error('gone'));
  await handleSend('one');
  // Held here because the stop clears `activeTurn.current`, and the status is checked afterwards.
  const turn = activeTurn.current;
  handleAbort();
  // Checked without an await: the row and the state must change within `handleAbort` itself, not
  // when the transport answers.
  expect(read()).toEqual(['user one ', 'agent  stopped']);
  expect([turn?.status, activeTurn.current, store.get().loading]).toEqual(['interrupted', null, false]);
});

test('what is stopped before it has come to the transport doesn’t go out after that', async () => {
  const connected = Promise.withResolvers<void>();
  // The send hangs on this promise, so the stop falls between Enter and the transport.
  const { handleSend, handleAbort, transport, activeTurn } = openPage({ connected: () => connected.promise });
  transport.abort.mockImplementation(async () => {
    activeTurn.current = null;
  });
  const sent = handleSend('one');
  handleAbort();
  // Lets the waiting send go on. Its turn has been stopped meanwhile, so it has to end before it
  // calls the transport.
  connected.resolve();
  await sent;
  expect(transport.sendMessage).not.toHaveBeenCalled();
});

test('a word to the running turn stands in the conversation only if it was taken', async () => {
  const { handleRedirect, transport, read } = openPage();
  // The words are trimmed before they become a row.
  expect(await handleRedirect(' also this ')).toBe('redirected');
  transport.redirect.mockRejectedValue(new Error('timeout'));
  // A lost receipt proves neither outcome, so the result is "unknown" and no row claims that the
  // word was taken.
  expect(await handleRedirect('and that')).toBe('unknown');
  expect(read()).toEqual(['user also this ']);
});

/** The main process as the legacy road's carrier: the test says its events and ends its turns. */
function carrier() {
  // One listener for each event name; a later subscription replaces the earlier one.
  const heard = new Map<string, (runId: string, value: unknown) => void>();
  // One entry for each message sent, in order. A turn on this road lasts until its promise is
  // settled, so `ends.length` also tells how many messages have gone out.
  const ends: PromiseWithResolvers<unknown>[] = [];
  const respondClarify = vi.fn(async (_requestId: string, _answer: string) => true);
  const calls = {
    respondClarify,
    sendMessage: () => ends[ends.push(Promise.withResolvers()) - 1]?.promise,
    abortChat: async () => {},
    // What the store holds once a turn has ended. "Hello" occurs only here, so a test that
    // streamed "Hel" and then reads "Hello" shows that the page completed the answer from the
    // store. The line about the attached file must not show in the user's row.
    getSessionMessagesSlice: async () => ({
      items: [
        { kind: 'user', id: 1, content: 'one\n\n[Attached file: /a]' },
        { kind: 'assistant', id: 2, content: 'Hello' },
      ],
    }),
  };
  const subscribe = (name: string) => (listener: never) => heard.set(name, listener);
  // Any name that isn't in `calls` is taken for a subscription, so the events need no stub of
  // their own.
  vi.stubGlobal(
    'ostrelAPI',
    new Proxy(calls, { get: (_, name: string) => Reflect.get(calls, name) ?? subscribe(name) }),
  );
  return {
    ends,
    respondClarify,
    // Takes the run's id, unlike the two below, so that a test can also speak for another run.
    chunk: (runId: string, text: string) => heard.get('onChatChunk')?.(runId, text),
    tool: (callId: string, status: string) => heard.get('onChatToolEvent')?.('r', { name: 'clarify', callId, status }),
    ask: (more: object) =>
      heard.get('onClarifyRequest')?.('r', {
        requestId: 'q',
        question: 'rm',
        reason: '',
        variable: '',
        choices: [],
        ...more,
      }),
  };
}

test('what the dashboard doesn’t take goes by the legacy road, where the end of a stopped turn ends no other', async () => {
  const { ends, chunk } = carrier();
  const { handleSend, handleAbort, legacy, transport, store, read } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  // Without this no event of the main process reaches the page.
  legacy.listen();
  const stopped = handleSend('zero');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  handleAbort();
  const sent = handleSend('one');
  await vi.waitFor(() => expect(ends).toHaveLength(2));
  // The stopped turn reports its end only now, while 'one' is running. It must not end that one:
  // `loading` stays true and the next chunk still finds its turn.
  ends[0]?.resolve({ sessionId: 's' });
  await stopped;
  chunk('r', 'Hel');
  chunk('another run', 'p');
  expect([read().at(-1), store.get().loading]).toEqual(['agent Hel ', true]);
  ends[1]?.resolve({ sessionId: 's' });
  await sent;
  expect(read()).toEqual(['user zero ', 'agent  stopped', 'user one ', 'agent Hello ']);
  expect(store.get()).toMatchObject({ loading: false, sessionId: 's' });
});

test('what is stopped on the legacy road comes back if it hadn’t left, and else stays in its conversation', async () => {
  const { ends } = carrier();
  const { handleSend, handleAbort, transport, store, giveBack, read, clear } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  // Both rounds end unsent, and the expected calls are the same for both. The first gives 'one'
  // back and removes its row; in the second the user has cleared the conversation, so nothing more
  // may return and the count stays at one.
  for (const isCleared of [false, true]) {
    const sent = handleSend('one');
    await vi.waitFor(() => expect(ends).toHaveLength(isCleared ? 2 : 1));
    handleAbort();
    if (isCleared) clear();
    ends.at(-1)?.resolve({ sessionId: '', unsent: true });
    await sent;
    expect([read(), giveBack.mock.calls]).toEqual([[], [['one', [], expect.anything()]]]);
  }
  const sent = handleSend('two');
  await vi.waitFor(() => expect(ends).toHaveLength(3));
  handleAbort();
  // Without `unsent` the message had left. Its row stays, marked as stopped, and the page takes on
  // the conversation's name.
  ends.at(-1)?.resolve({ sessionId: 's' });
  await sent;
  expect([read(), store.get().sessionId]).toEqual([['user two ', 'agent  stopped'], 's']);
});

// A timeout while reading comes after the connection stood, so the message may have arrived. One
// while connecting means that it can't have been carried out.
test.each([
  ['read ETIMEDOUT', true],
  ['connect ETIMEDOUT 10.0.0.1:8642', false],
])('on the legacy road “%s” leaves open whether the message was carried out: %s', async (reason, isOpen) => {
  const { ends } = carrier();
  const { handleSend, transport, read } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  const sent = handleSend('one');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  ends[0]?.reject(new Error(`API request failed: ${reason}`));
  await sent;
  expect(read().at(-1)?.includes(t('errors.connectionLost'))).toBe(isOpen);
});

test('on the legacy road a decision answers what is asked, and otherwise waits for the end of the running turn', async () => {
  const { ends, respondClarify, ask } = carrier();
  const { handleSend, handleAbort, decide, legacy, transport, enqueueMessage, read } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  legacy.listen();
  // Not awaited, because this turn stays open through all the steps below.
  void handleSend('Clean up');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  // Nothing is asked yet, so the decision waits in the queue as the command "/approve" instead of
  // starting a second turn.
  await decide('approve');
  expect([enqueueMessage.mock.calls, ends.length]).toEqual([[['/approve', []]], 1]);

  ask({ kind: 'approval', reason: 'Deletes' });
  expect(legacy.view.get()).toMatchObject({ approval: { steps: [{ reason: 'Deletes', text: 'rm' }] }, questions: [] });
  // False means that the answer didn't reach its request. The request stays in view and no row
  // appears, so the same decision can be made again.
  respondClarify.mockResolvedValueOnce(false);
  await decide('approve');
  expect([legacy.view.get().approval?.steps[0]?.text, read()]).toEqual(['rm', ['user Clean up ']]);
  await decide('approve');
  expect([legacy.view.get().approval, read()]).toEqual([null, ['user Clean up ', 'user /approve ']]);
  // "approve" reaches the engine as "once", and as an answer rather than a message: still only one
  // was sent.
  expect([respondClarify.mock.calls.at(-1), ends.length]).toEqual([['q', 'once'], 1]);

  const arrives = Promise.withResolvers<boolean>();
  // Clears the earlier calls, so the counts below start anew, and holds the next answer open.
  respondClarify.mockReset().mockReturnValueOnce(arrives.promise);
  ask({ kind: 'approval', question: 'rm' });
  const denied = decide('deny');
  // A second request arrives while the denial of the first is still on its way. The approval that
  // follows must not go out: it could settle something that the first decision was about.
  ask({ kind: 'approval', question: 'ls' });
  await decide('approve');
  arrives.resolve(false);
  await denied;
  expect(respondClarify.mock.calls).toEqual([['q', 'deny']]);
  // With two steps waiting, a decision stops at the first answer that doesn't arrive. Hence one
  // more call, not two, and both steps are still asked.
  respondClarify.mockResolvedValueOnce(false);
  await decide('deny');
  expect(respondClarify).toHaveBeenCalledTimes(2);
  expect(legacy.view.get().approval?.steps.map(({ text }) => text)).toEqual(['rm', 'ls']);

  // The stop comes while the first of the two steps is being answered. The second must not be
  // answered after that, so the count ends at 3, not 4.
  respondClarify.mockImplementationOnce(async () => {
    handleAbort();
    return true;
  });
  await decide('approve');
  expect(respondClarify).toHaveBeenCalledTimes(3);
});

test('of two questions on the legacy road, the answered one goes, though its step ends before the receipt', async () => {
  const { ends, respondClarify, ask, tool } = carrier();
  const { handleSend, legacy, transport } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  legacy.listen();
  void handleSend('Plan');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  for (const requestId of ['q1', 'q2']) {
    // The request itself carries no call id, so each step is started right before its question.
    tool(`step of ${requestId}`, 'running');
    ask({ kind: 'question', requestId });
  }
  // The step of 'q2' ends before the receipt for its answer. Both events concern the same
  // question, and together they may remove only that one, so 'q1' remains.
  respondClarify.mockImplementationOnce(async () => {
    tool('step of q2', 'completed');
    return true;
  });
  await legacy.requests.answer('q2', 'Now');
  expect(legacy.view.get().questions).toEqual(['q1']);
  // A step that ends, here by failing, takes its open question along without any answer.
  tool('step of q1', 'failed');
  expect(legacy.view.get().questions).toEqual([]);
});

test('a decision that doesn’t reach the engine leaves no row, and the request waits', async () => {
  const { decide, transport, activeTurn, store, read } = openPage();
  const approval: DashboardTransportView['approval'] = { id: 'a', steps: [{ text: 'rm' }], unreached: true };
  transport.view = () => ({ approval }) as DashboardTransportView;
  // The transport reports the message as taken but leaves the turn failed, so the page has to go
  // by the turn's status and not only by a rejection.
  transport.sendMessage.mockImplementation(async () => {
    if (activeTurn.current) activeTurn.current.status = 'failed';
    return true;
  });
  await decide('approve');
  expect([read(), activeTurn.current, store.get().loading]).toEqual([[], null, false]);
});

test('a legacy tab that was closed answers each later question at once', async () => {
  const { ends, respondClarify, ask } = carrier();
  const { handleSend, legacy, transport, activity } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  legacy.listen();
  void handleSend('Plan');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  // Set only after the message has gone out, as when a tab is closed over a running turn.
  activity.backgroundClosed = true;
  for (const kind of ['question', 'approval', 'sudo', 'secret']) {
    ask({ kind, requestId: kind });
    // Waits until nothing is asked any more, so each kind is settled before the next one comes.
    await vi.waitFor(() => expect(legacyAsks(legacy.view.get())).toBe(false));
  }
  expect(respondClarify.mock.calls).toEqual([
    ['question', ''],
    ['approval', 'deny'],
    ['sudo', ''],
    ['secret', ''],
  ]);
});

test.each([
  ['model-environment-transitioning', 'errors.modelNotReady'],
  ['session-model-override-requires-dashboard', 'turns.unsent.ownModel'],
  ['images-require-gateway', 'turns.unsent.imagesNeedGateway'],
  ['remote-mode-folder', 'chat.attachRemoteModeFolder'],
])('what the legacy road refuses with %s is said in words, and returns to the text field', async (code, key) => {
  const { ends } = carrier();
  const { handleSend, transport, giveBack, read } = openPage();
  transport.sendMessage.mockResolvedValue(false);
  const sent = handleSend('one');
  await vi.waitFor(() => expect(ends).toHaveLength(1));
  // The code arrives wrapped in the text of a failed call, and must be found within it to be put
  // into words.
  ends[0]?.reject(new Error(`Error invoking remote method 'send-message': ${code}`));
  await sent;
  expect(read().at(-1)).toBe(`agent  ${t(key)}`);
  expect(giveBack).toHaveBeenCalledWith('one', [], expect.anything());
});

test('what a failed choice of a model holds back is not sent, and returns to the text field', async () => {
  // The send goes ahead only if the choice settles as true; here it settles as false before the
  // transport is asked.
  const { handleSend, transport, store, giveBack } = openPage({ modelSettled: async () => false });
  await handleSend('one');
  expect([transport.sendMessage.mock.calls, store.get().loading]).toEqual([[], false]);
  expect(giveBack).toHaveBeenCalledWith('one', [], expect.anything());
});

test('a stop takes back what hasn’t left, wherever it waits, and nothing of it stays in the chat', async () => {
  const known = Promise.withResolvers<void>();
  const turns: ChatTurn[] = [];
  const page = openPage({
    connected: () => known.promise,
    // These two play the outbox: each turn is noted as it is carried, and `callBack` hands over
    // all of them once, since `splice` empties the list.
    carry: (_, turn) => void turns.push(turn),
    callBack: () => turns.splice(0),
  });
  const sent = page.handleSend('one', [], { requestId: 'r1' });
  page.handleAbort();
  known.resolve();
  await sent;
  // Because `callBack` named the turn as not yet left, its row goes altogether instead of staying
  // behind as stopped.
  expect([page.read(), page.transport.sendMessage.mock.calls, page.store.get().loading]).toEqual([[], [], false]);
});

test('what is said to a running turn after a side answer stands below it, and so does what the turn goes on to say', async () => {
  const { handleSend, showRedirect, activeTurn, transport, transcript, read } = openPage();
  // Uses the real rule for where a turn's rows end. With the default, which gives the transcript's
  // length, the last check would hold whatever the rows are.
  transport.endOfBegunRows = () => endOfTurnRows(transcript.rows(), activeTurn.current);
  await handleSend('Count the chairs');
  for (const content of ['And Bob?', 'He is fine.'])
    transcript.update((rows) => [...rows, asideRow({ id: content, role: 'user', content }, activeTurn.current)]);
  // The row must go behind the two side rows, and from then on the end of the turn lies behind it
  // too, so later output doesn't slip in above.
  showRedirect('The desks too');
  expect(read().at(-1)).toContain('The desks too');
  expect(transport.endOfBegunRows()).toBe(transcript.rows().length);
});
