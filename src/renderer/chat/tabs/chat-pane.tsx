/*
 * Keeps a `Chat` alive for each mounted run and lets only the active one be reached, and only
 * while the window shows the chat. `useChatTabs` says which runs are mounted; each gets its draft,
 * seed and session from its run. Effects report back to `tabs` which pages have been drawn and
 * which one is in sight. A page that fails to draw is caught by its own boundary, so the others go
 * on.
 */
import { useEffect, useLayoutEffect } from 'react';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import { AfterChoiceContext, DrawingFailure, ErrorBoundary } from '../../ui/index.ts';
import { Chat } from '../page/index.ts';
import { panelId, tabId } from './element-ids.ts';
import { useStrayKeys } from './stray-keys.ts';
import type { ChatTabs } from './tabs.ts';
import { useChatTabs } from './use-chat-tabs.ts';
import './tabs.css';

interface ChatPaneProps {
  tabs: ChatTabs;
  /** The window shows the chat. The pages work on when it doesn't. */
  shown: boolean;
  backendUpdateRunning?: boolean;
  onOpenWorkScenarios?(runId: string, scenarioId?: string): void;
  onLocalBackendFailure?: (failure: LocalBackendFailure) => void;
}

/** The live chat pages, stacked over each other; only the active tab's can be seen and reached. */
export function ChatPane(props: ChatPaneProps) {
  const { tabs, shown, backendUpdateRunning = false, onLocalBackendFailure, onOpenWorkScenarios } = props;
  const { mounted, activeRunId, opening } = useChatTabs(tabs);
  // By the time this effect runs, the pages of this render have received `run.seed` as their first
  // messages. Dropping seeds any earlier would leave a new page without them.
  useLayoutEffect(() => tabs.dropSeeds(mounted), [tabs, mounted]);
  // While a chosen chat is read, nobody looks at the one that still stands there.
  const inSight = shown && !opening ? activeRunId : undefined;
  // Tells `tabs` of each change, also of undefined, when the window shows another page or a chosen
  // chat is still being read.
  useEffect(() => tabs.handleInSight(inSight), [tabs, inSight]);
  // Handlers like this one are handed over without their object, so they have to work without
  // `this`.
  useStrayKeys(shown, tabs.handleStrayKey);
  return (
    <AfterChoiceContext value={tabs.handleChosenBeside}>
      <div className="chat-pane" inert={!shown}>
        {mounted.map((run) => {
          // While another chat is opening, this is still the old one: it stays drawn and gets
          // `leaving`. The boundary's key is `run.revivals`; once that changes, boundary and chat
          // are mounted anew, which is how a failed page gets another try.
          const active = run.runId === activeRunId;
          return (
            <div
              key={run.runId}
              id={panelId(run.runId)}
              role="tabpanel"
              aria-labelledby={tabId(run.runId)}
              inert={!(shown && active)}
            >
              <ErrorBoundary
                key={run.revivals}
                onFailure={() => tabs.handleRunBroken(run.runId)}
                fallback={() => <DrawingFailure again={() => tabs.reviveRun(run.runId)} />}
              >
                <Chat
                  tabs={tabs}
                  runId={run.runId}
                  profile={run.profile}
                  activity={run.activity}
                  draftBinding={tabs.draftOf(run)}
                  initialMessages={run.seed}
                  earlierMessages={run.earlier}
                  initialSessionId={run.sessionId}
                  cutOff={run.cutOff}
                  messenger={run.messenger}
                  active={active}
                  inSight={shown && active}
                  leaving={active && opening}
                  onOpenWorkScenarios={onOpenWorkScenarios}
                  backgroundClosed={run.activity.backgroundClosed}
                  backendUpdateRunning={backendUpdateRunning}
                  onLocalBackendFailure={onLocalBackendFailure}
                />
              </ErrorBoundary>
            </div>
          );
        })}
      </div>
    </AfterChoiceContext>
  );
}
