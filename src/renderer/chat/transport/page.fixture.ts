/*
 * Gives tests a chat page without a view, built around the real transport, and a stubbed main
 * process. The options live in a closure: callbacks from the transport either write to `page` or
 * go through `render`, which replaces the options and hands them back to the transport. Tests act
 * through `send` and `stop` and compare the transcript as plain strings from `read`.
 */
import { onTestFinished, vi } from 'vitest';
import {
  type ActiveTurnRef,
  activateTurn,
  type BubbleMessage,
  type ChatAttachment,
  type ChatTurn,
  createTurn,
  markActiveTurnInterrupted,
} from '../rows/index.ts';
import type { ChatUsage } from './payloads/usage.ts';
import { createTranscript } from './transcript.ts';
import { createTransport } from './transport.ts';
import type { DashboardTransportOptions } from './types.ts';

/** A chat page without its looks: it holds what the transport reads and sets, and sends as the chat actions do. */
export function openPage(changes: Partial<DashboardTransportOptions> = {}) {
  const activeTurnRef: ActiveTurnRef = { current: null };
  // The second argument runs each draw at once, so rows needn't wait for a later frame.
  const transcript = changes.transcript ?? createTranscript([], (draw) => draw());
  const page = { loading: false, progress: null as string | null, usage: null as ChatUsage | null };
  let options: DashboardTransportOptions = {
    enabled: true,
    fallbackOnUnavailable: false,
    connectionMode: 'local',
    ostrelSessionId: null,
    sessionRoutePinned: false,
    contextFolder: null,
    provider: 'custom',
    model: 'm1',
    baseUrl: 'http://127.0.0.1:8000/v1',
    apiMode: 'chat_completions',
    activeTurnRef,
    transcript,
    // `render` uses `transport`, which is assigned further down, so this callback would throw if
    // it ran while `createTransport` is still executing.
    setOstrelSessionId: (ostrelSessionId) => render({ ostrelSessionId }),
    setIsLoading: (loading) => {
      page.loading = loading;
    },
    setToolProgress: (progress) => {
      page.progress = progress;
    },
    // Takes a function of the previous usage, not a value, so a change can build on what is
    // already there.
    setUsage: (change) => {
      page.usage = change(page.usage);
    },
    onSessionRoutePinned: ({ provider, model, baseUrl, apiMode }) =>
      render({
        sessionRoutePinned: true,
        provider,
        model,
        baseUrl,
        ...(apiMode !== undefined && { apiMode }),
      }),
    onUnsubmittedMessage: vi.fn(),
    ...changes,
  };
  // Closing is tied to the end of the running test, so `openPage` has to be called inside a test.
  const transport = createTransport(options);
  onTestFinished(transport.close);

  function render(next: Partial<DashboardTransportOptions>) {
    // Merged before the transport is told, so `options()` already gives the new values if the
    // update calls back.
    options = { ...options, ...next };
    transport.update(options);
  }

  return {
    page,
    transport,
    transcript,
    activeTurnRef,
    render,
    // A function, since `render` replaces the object and a copied reference would go stale.
    options: () => options,
    send(
      text: string,
      {
        attachments = [],
        queued = false,
        turn: hooks,
      }: { attachments?: ChatAttachment[]; queued?: boolean; turn?: Partial<ChatTurn> } = {},
    ) {
      // The hooks override fields of the new turn, the ids included, which is why the row below
      // takes its ids from the finished turn. The row count is read before the user's row is
      // added.
      const turn = activateTurn({ ...createTurn('user'), ...hooks }, transcript.rows().length);
      const row: BubbleMessage = { id: turn.userId, role: 'user', content: text, turnId: turn.turnId };
      transcript.update((rows) => [...rows, row]);
      // Loading and the active turn are set before sending, so the transport finds both in place
      // from its first step.
      page.loading = true;
      activeTurnRef.current = turn;
      return transport.sendMessage(text, attachments, queued);
    },
    /** What the page's stop button does. */
    async stop() {
      // Called before the turn is marked but awaited last: the synchronous part of the abort still
      // sees the turn's earlier status, and the page is already reset while the rest is pending.
      const stopped = transport.abort();
      const turn = activeTurnRef.current;
      if (turn) {
        turn.status = 'interrupted';
        transcript.update((rows) => markActiveTurnInterrupted(rows, turn));
      }
      activeTurnRef.current = null;
      page.loading = false;
      await stopped;
    },
    /** The conversation as it reads: who, what, and how it ended. */
    read: () =>
      transcript.rows().map((row) => {
        if (row.kind === 'tool_call') return `tool ${row.name} ${row.status}`;
        if (row.kind === 'reasoning') return `thought ${row.text}`;
        if (row.kind === 'clarify')
          return `question ${row.question}${row.resolved ? ` → ${row.answer ?? 'closed'}` : ''}`;
        if (row.kind !== undefined) return row.kind;
        // The marks follow the content in a fixed order: error, pending, interrupted. A pending
        // agent row with the content "Hel" reads "agent Hel …".
        return `${row.role} ${row.content}${row.error ? ` ✗ ${row.error}` : ''}${row.pending ? ' …' : ''}${row.interrupted ? ' ■' : ''}`;
      }),
  };
}

export type Page = ReturnType<typeof openPage>;

/** The main process, as far as the transport asks it. Each answer can be replaced. */
export function stubMainProcess() {
  const api = {
    startDashboard: vi.fn(async () => ({
      supported: true,
      running: true,
      connection: { mode: 'local', pid: 7, port: 27000, wsUrl: 'ws://127.0.0.1:27000/api/ws?token=t' },
    })),
    setSessionRouteRecord: vi.fn(async () => true),
    getModelVisionCapability: vi.fn(async () => null),
    resolveSessionRouteMigration: vi.fn(async () => null),
    issueDesktopFirstSubmitProof: vi.fn(async () => 'proof'),
    prepareLocalChineseReasoning: async () => {},
    recordSessionLocalError: vi.fn(async () => true),
    recordSessionContinuation: vi.fn(async () => true),
    validateChatReadiness: vi.fn(async () => ({ ok: true })),
    // Refuses while the full list below answers with no messages, so a test meets the failure of
    // the slice unless it replaces this.
    getSessionMessagesSlice: () => Promise.reject(new Error('not-available')),
    getSessionMessages: vi.fn(async () => []),
    // Nothing is kept between pages: reading gives an empty object, and the write below is
    // dropped.
    keptPageItems: async () => ({}),
    keepPageItem: async () => {},
  };
  // The global and the returned value are the same object, so a method replaced on the result is
  // what later calls through the global reach.
  vi.stubGlobal('ostrelAPI', api);
  return api;
}
