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
    const open = runs.flatMap(
      ({ runId, profile, sessionId, title, firstMessageTitle, startedAt, project }): OpenTab[] =>
        sessionId === null
          ? []
          : [
              {
                ...{ profile, sessionId, title: title ?? firstMessageTitle, startedAt, project },
                ...(runId === activeRunId && { active: true }),
              },
            ],
    );
    sessionStorage.setItem(KEY, JSON.stringify(open));
  }

  async function reopenTabs(): Promise<void> {
    const { epoch } = deps.historyConnection();
    let shown: ChatRun | undefined;
    for (const { active, ...tab } of before.splice(0)) {
      const run = arrival.add({ ...mintRun(tab.profile), ...tab, sessionOwnerEpoch: epoch, closeUnknown: true });
      if (active) shown = run;
    }
    state.subscribe(note);
    if (shown) await arrival.show(shown.runId);
  }

  return { reopenTabs };
}

function read(): OpenTab[] {
  try {
    const tabs: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? '[]');
    return Array.isArray(tabs) ? tabs.filter(isOpenTab) : [];
  } catch {
    return []; // Then the tabs have to be opened by hand.
  }
}

const isOpenTab = (value: unknown): value is OpenTab =>
  typeof fieldsOf(value).profile === 'string' && typeof fieldsOf(value).sessionId === 'string';
