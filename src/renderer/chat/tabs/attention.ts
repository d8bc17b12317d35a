import { t } from '../../i18n/index.ts';
import { createStore, type ReadableStore } from '../../store.ts';
import type { ChatRun } from '../runs/index.ts';
import { MARK_WORDS, runLabel } from './labels.ts';
import type { TabsState } from './state.ts';

/** Something said to those who can't see the marks. */
interface News {
  readonly id: number;
  readonly text: string;
}

/** Long enough to be read out; whoever walks through the window later shouldn't find it. */
const KEPT_MS = 10_000;

/** What waits for the user's eyes: questions, and whatever came while they looked elsewhere. */
export function createAttention(state: TabsState) {
  const news = createStore<readonly News[]>([]);
  let told = 0;
  /** The run whose page the window shows. */
  let inSight: string | undefined;

  function tell(run: ChatRun, words: string, mark: 'asking' | 'unseen'): void {
    const behind = { name: runLabel(run, t), mark: t(MARK_WORDS[mark]) };
    const item = { id: ++told, text: run.runId === inSight ? words : t('sessions.newsBehind', undefined, behind) };
    news.update((items) => [...items, item]);
    setTimeout(() => news.update((items) => items.filter((it) => it !== item)), KEPT_MS);
  }

  function markUnseen(run: ChatRun): void {
    if (run.runId !== inSight) state.patch(run.runId, { unseen: true });
  }

  return {
    news: news as ReadableStore<readonly News[]>,

    /** The user looks at this run's page, or at none. */
    handleInSight(runId: string | undefined): void {
      inSight = runId;
      const run = runId === undefined ? undefined : state.find(runId);
      if (!run) return;
      state.patch(run.runId, { unseen: undefined });
      state.forgetUnseen(run.sessionId);
      if (run.asks) tell(run, run.asks, 'asking');
    },

    /** Leads whoever did something beside the chat back into its message. False where none is in sight. */
    goOnTyping(): boolean {
      if (inSight === undefined) return false;
      state.inputFocus.want(inSight);
      return true;
    },

    /** The agent waits for the user, with these words; without any, it no longer does. */
    handleRunAsks(runId: string, words: string | undefined): void {
      const run = state.find(runId);
      // Questions of a closed tab are answered for the user.
      if (!run || run.asks === words || (words !== undefined && run.activity.backgroundClosed)) return;
      state.patch(runId, { asks: words });
      if (words !== undefined) tell(run, words, 'asking');
      // Nobody can have answered it: it lapsed.
      else markUnseen(run);
    },

    /** A turn or a side question has ended; `words` say how. */
    handleRunEnded(runId: string, words: string): void {
      const run = state.find(runId);
      if (!run) return;
      markUnseen(run);
      tell(run, words, 'unseen');
    },
  };
}
