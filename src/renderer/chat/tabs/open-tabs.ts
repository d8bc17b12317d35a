import type { OpenTab } from '../../../shared/chat/open-tab.ts';
import { fieldsOf } from '../../../shared/record.ts';
import { t } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import { onWindowEvent } from '../../window-events.ts';
import { type ChatRun, ChatRunActivity, isSameEngine, mintRun } from '../runs/index.ts';
import type { createArrival } from './arrival.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps } from './types.ts';

/** Kept by the browser for this very window, also when its page dies; another start begins without. */
const KEY = 'open-tabs';
/** How much typing a page that dies may take along. */
const TYPING_MS = 300;

/** Opens the tabs again that a page had which died, with what was typed there; so also what an account had typed. */
export function createOpenTabs(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'historyConnection'>,
  arrival: ReturnType<typeof createArrival>,
) {
  const before = read();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let typingMs = TYPING_MS;
  let noted: string | undefined;

  /** A password is kept nowhere, and of files only the names, but for those of messages that came back. */
  function typedIn(runId: string): Pick<OpenTab, 'draft' | 'returned' | 'files'> {
    const binding = state.drafts.bindings.get(runId);
    const draft = binding?.read();
    if (!draft) return {};
    const outbox = state.outboxOf(runId);
    const { attachments } = outbox.addedTo(draft);
    const files = attachments.length > 0 && { files: attachments.map(({ name }) => name) };
    const text = draft.withheld ? '' : draft.text;
    const awaited = [...arrival.holders].flatMap(([id, holder]) => (holder === binding ? id : []));
    const returned = text ? [...outbox.inField(), ...awaited] : [];
    return { draft: text || (files ? '' : undefined), ...(returned.length > 0 && { returned }), ...files };
  }

  function note(): void {
    clearTimeout(timer);
    timer = undefined;
    const { runs, activeRunId } = state.view();
    const engine = deps.historyConnection();
    const open = runs.flatMap((run): OpenTab[] => {
      const { runId, profile, sessionId, title = run.firstMessageTitle, startedAt, project, messenger } = run;
      const typed = typedIn(runId);
      const active = runId === activeRunId && { active: true as const };
      if (sessionId !== null && isSameEngine(run.engine, engine)) {
        const cutOff = run.loading || run.cutOff;
        return [{ profile, sessionId, title, startedAt, project, messenger, cutOff, ...typed, ...active }];
      }
      // What was typed here under a conversation of another engine can only go on in a new one.
      if (typed.draft === undefined) return [];
      return [{ profile, sessionId: null, ...typed, choices: { ...run.activity.choices }, ...active }];
    });
    try {
      sessionStorage.setItem(KEY, JSON.stringify({ engine: engine.identity, open }));
    } catch {
      // Full or switched off: after a crash the tabs have to be opened by hand.
    }
    // Their data root may be left: nothing that is cut off there can be taken up again.
    const drafts = open.filter(({ draft }) => draft !== undefined).map(({ cutOff: _, ...tab }) => tab);
    const now = JSON.stringify(drafts);
    if (now !== noted) window.ostrelAPI.noteDrafts(drafts);
    noted = now;
  }

  /** The login or the data root changes, and the window may go at any moment. */
  function noteAtOnce(): void {
    typingMs = 0;
    note();
  }

  async function reopenTabs(): Promise<void> {
    const typed: readonly OpenTab[] = await window.ostrelAPI.keptDrafts().catch(() => []); // the root is locked
    const engine = deps.historyConnection();
    let shown: ChatRun | undefined;
    const left = before.engine === engine.identity ? before.open.splice(0) : [];
    const lost = [...left, ...typed].flatMap(({ files = [] }) => files);
    if (lost.length > 0)
      toast(t('chat.attachAgain', undefined, { names: lost.join(', ') }), { tone: 'warn', durationMs: null });
    for (const { active, draft, choices, files: _, returned = [], ...tab } of [...left, ...typed]) {
      if (tab.sessionId === null && !draft) continue;
      const stored = tab.sessionId !== null && { ...tab, engine, closeUnknown: true };
      const activity = new ChatRunActivity(choices);
      const run = arrival.add({ ...mintRun(tab.profile), ...stored, activity });
      if (draft) {
        const binding = state.draftOf(run);
        binding.update({ text: draft }, 0);
        for (const id of returned) arrival.holders.set(id, binding);
      }
      if (active) shown = run;
    }
    state.subscribe(note);
    onWindowEvent('chat-choice-made', note);
    state.drafts.subscribe(() => {
      timer ??= setTimeout(note, typingMs);
    });
    window.ostrelAPI.onRootContextInvalidated(noteAtOnce);
    // A page that ends in order was left on purpose.
    window.addEventListener('pagehide', () => sessionStorage.clear());
    // What can't be opened again was told of now.
    note();
    if (shown) await arrival.show(shown.runId);
  }

  return {
    reopenTabs,
    /** Whether a message waits whose text an account keeps, but not its files. */
    hasFilesBesideText: (): boolean =>
      state.view().runs.some(({ runId }) => {
        const { draft, files } = typedIn(runId);
        return Boolean(draft && files);
      }),
  };
}

/** Conversations of another engine have no tab here. */
function read(): { engine: unknown; open: OpenTab[] } {
  try {
    const { engine, open } = fieldsOf(JSON.parse(sessionStorage.getItem(KEY) ?? '{}'));
    return { engine, open: Array.isArray(open) ? open.filter(isOpenTab) : [] };
  } catch {
    return { engine: undefined, open: [] }; // Then the tabs have to be opened by hand.
  }
}

function isOpenTab(value: unknown): value is OpenTab {
  const { profile, sessionId, draft } = fieldsOf(value);
  return typeof profile === 'string' && typeof (sessionId ?? draft) === 'string';
}
