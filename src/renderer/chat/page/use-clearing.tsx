/*
 * Clearing takes one of two paths. A chat with no session id is reset at once; one with a session
 * id first opens a deletion dialog, and the same reset runs only when that dialog reports the
 * deletion. The only state is the id being asked about, and the dialog is there exactly as long as
 * it is set.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { SessionDeletionDialog, useSessionManagement } from '../../sessions/index.ts';
import { toast } from '../../ui/index.ts';
import { all, onWindowEvent } from '../../window-events.ts';
import type { ChatModel } from '../route/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import type { ChatPage } from './page.ts';

interface ClearingInput {
  page: ChatPage;
  model: ChatModel;
  tabs: ChatTabs;
  runId: string;
  profile: string;
  active: boolean;
  sessionId: string | null;
  /** The connection's settings have been read. */
  connected: boolean;
  pendingWork: boolean;
  /** The chat is a blank one again. */
  onCleared(): void;
}

/** Empties a chat. A stored conversation is deleted for that, once the user has seen what goes. */
export function useClearing({
  page,
  model,
  tabs,
  runId,
  profile,
  active,
  sessionId,
  connected,
  pendingWork,
  onCleared,
}: ClearingInput) {
  const { t } = useI18n();
  const management = useSessionManagement();
  const [askedFor, setAskedFor] = useState<string>();
  // Set during render, so React throws this output away and renders again before the dialog can
  // appear for another session. The check for `undefined` ends the loop.
  if (askedFor !== undefined && (!active || askedFor !== sessionId)) setAskedFor(undefined);
  useEffect(() => {
    const drop = () => setAskedFor(undefined);
    const { onRootContextInvalidated, onConnectionConfigChanged } = window.ostrelAPI;
    // A changed root, connection or login makes the open question stale, so it is withdrawn rather
    // than answered under new circumstances.
    return all(onRootContextInvalidated(drop), onConnectionConfigChanged(drop), onWindowEvent('auth:changed', drop));
  }, []);

  function reset(): void {
    setAskedFor(undefined);
    page.reset();
    tabs.handleRunCleared(runId);
    onCleared();
    model.session.choose(null);
    void model.reload();
  }

  function handleClear(): void {
    // A hidden or paused page ignores the request without a toast.
    if (!active || page.isPaused()) return;
    if (sessionId === null) reset();
    else if (connected && tabs.isSavedSessionCurrent(runId)) setAskedFor(sessionId);
    else toast(t('sessions.deletionStatus.unverified'), { tone: 'bad' });
  }

  const dialog = askedFor !== undefined && (
    <SessionDeletionDialog
      request={{ kind: 'clear', ids: [askedFor], profile }}
      current={() => page.store.get().sessionId === askedFor && tabs.isSavedSessionCurrent(runId)}
      blocked={pendingWork}
      onCancel={() => setAskedFor(undefined)}
      onDeleted={() => {
        reset(); // First: a tab that still named the conversation would go with it.
        management?.recordDeletion(askedFor, profile);
      }}
    />
  );
  return { handleClear, dialog };
}
