import { fieldsOf } from '../../../shared/record.ts';
import { type ChatRun, mintRun } from '../runs/index.ts';
import type { createArrival } from './arrival.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps } from './types.ts';

/** Kept by the browser for this very window, also when its page dies; another start begins without. */
const KEY = 'open-tabs';

type OpenTab = Pick<ChatRun, 'profile' | 'sessionId' | 'title' | 'startedAt' | 'project'> & { active?: true };

/** Opens the tabs again that a page had which died. */
export function createOpenTabs(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'historyConnection'>,
  arrival: ReturnType<typeof createArrival>,
) {
  const before = read();

  function note(): void {
    const { runs, activeRunId } = state.view();
    const { epoch, identity: engine } = deps.historyConnection();
    const open = runs
      .filter((run) => run.sessionId !== null && run.sessionOwnerEpoch === epoch)
      .map(({ runId, profile, sessionId, title, firstMessageTitle, startedAt, project }) => ({
        ...{ profile, sessionId, title: title ?? firstMessageTitle, startedAt, project },
        ...(runId === activeRunId && { active: true }),
      }));
    try {
      sessionStorage.setItem(KEY, JSON.stringify({ engine, open }));
    } catch {
      // Full or switched off: after a crash the tabs have to be opened by hand.
    }
  }

  async function reopenTabs(): Promise<void> {
    const { epoch, identity } = deps.historyConnection();
    let shown: ChatRun | undefined;
    for (const { active, ...tab } of before.engine === identity ? before.open.splice(0) : []) {
      const run = arrival.add({ ...mintRun(tab.profile), ...tab, sessionOwnerEpoch: epoch, closeUnknown: true });
      if (active) shown = run;
    }
    state.subscribe(note);
    // A page that ends in order was left on purpose.
    window.addEventListener('pagehide', () => sessionStorage.removeItem(KEY));
    if (shown) await arrival.show(shown.runId);
  }

  return { reopenTabs };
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

const isOpenTab = (value: unknown): value is OpenTab =>
  typeof fieldsOf(value).profile === 'string' && typeof fieldsOf(value).sessionId === 'string';
