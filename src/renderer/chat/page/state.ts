import type { AgentStatus, ChatUsage } from '../transport/index.ts';
import { type ProgressLine, progressAfterStatus, toolProgress } from './progress.ts';

/** What one chat page knows besides its rows. */
export interface PageState {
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
  let state: PageState = { loading: false, sessionId, usage: null, progress: null };
  const listeners = new Set<() => void>();
  function set(change: Partial<PageState>): void {
    const next = { ...state, ...change };
    // Progress is a running turn's.
    if (!next.loading) next.progress = null;
    if ((Object.keys(next) as (keyof PageState)[]).every((name) => next[name] === state[name])) return;
    state = next;
    for (const listener of listeners) listener();
  }
  return {
    get: (): PageState => state,
    set,
    setIsLoading: (loading: boolean) => set({ loading }),
    setSessionId: (id: string | null) => set({ sessionId: id }),
    setUsage: (change: (usage: ChatUsage | null) => ChatUsage) => set({ usage: change(state.usage) }),
    setToolProgress: (text: string | null) => set({ progress: toolProgress(text) }),
    setAgentStatus: (status: AgentStatus, t: (key: string) => string) =>
      set({ progress: progressAfterStatus(state.progress, status, t) }),
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
