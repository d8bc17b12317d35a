import { createStore, withChanges } from '../../store.ts';
import type { AgentStatus, ChatUsage } from '../transport/index.ts';
import { type ProgressLine, progressAfterStatus, toolProgress } from './progress.ts';

/** What one chat page knows besides its rows. */
interface PageState {
  /** A turn of this tab is running. */
  readonly loading: boolean;
  /** The conversation's stored id. */
  readonly sessionId: string | null;
  readonly usage: ChatUsage | null;
  readonly progress: ProgressLine | null;
}

export type PageStore = ReturnType<typeof createPageStore>;

/** Lives outside the page, so that whoever writes finds it current at once. */
export function createPageStore(sessionId: string | null) {
  const { get, update, subscribe } = createStore<PageState>({ loading: false, sessionId, usage: null, progress: null });
  function set(change: Partial<PageState>): void {
    // Progress is a running turn's.
    update((state) => withChanges(state, (change.loading ?? state.loading) ? change : { ...change, progress: null }));
  }
  return {
    get,
    subscribe,
    set,
    setIsLoading: (loading: boolean) => set({ loading }),
    setSessionId: (id: string | null) => set({ sessionId: id }),
    setUsage: (change: (usage: ChatUsage | null) => ChatUsage) => set({ usage: change(get().usage) }),
    forgetWindowGuess() {
      const { usage } = get();
      if (usage?.contextWindowFallback) set({ usage: { ...usage, contextWindowFallback: undefined } });
    },
    setToolProgress: (text: string | null) => set({ progress: toolProgress(text) }),
    setAgentStatus: (status: AgentStatus, t: (key: string) => string) =>
      set({ progress: progressAfterStatus(get().progress, status, t) }),
  };
}
