/*
 * Shows the list of sessions while the workspace says that the history is visible, and turns a
 * choice there into a chat tab. Each way out hides the history through the workspace, which holds
 * that state.
 */
import { useCallback } from 'react';
import { useChatTabs } from '../../chat/index.ts';
import { Sessions, type SessionsProps } from '../../sessions/index.ts';
import { useStore } from '../../store.ts';
import { profileLabel } from './labels.ts';
import type { Workspace } from './workspace.ts';

/** All chats, over whatever page is shown. */
export function HistoryDialog({ workspace }: { workspace: Workspace }) {
  const { tabs, showHistory } = workspace;
  const visible = useStore(workspace, (view) => view.historyShown);
  const profiles = useStore(workspace, (view) => view.profiles);
  const activeProfile = useStore(workspace, (view) => view.activeProfile);
  // The list marks the session of the run in front; without an active run, or one with no session
  // yet, it gets null.
  const { runs, activeRunId } = useChatTabs(tabs);
  const resume = useCallback<SessionsProps['onResumeSession']>(
    (id, known) => {
      // The dialog goes first, then the tab is opened from what the list already knows.
      showHistory(false);
      tabs.handleResumeSession(id, undefined, known);
    },
    [tabs, showHistory],
  );
  return (
    <Sessions
      visible={visible}
      currentSessionId={runs.find((run) => run.runId === activeRunId)?.sessionId ?? null}
      owner={profiles.length > 1 ? profileLabel(profiles, activeProfile) : undefined}
      onResumeSession={resume}
      onNewChat={() => {
        showHistory(false);
        tabs.handleNewChat();
      }}
      onClose={() => showHistory(false)}
    />
  );
}
