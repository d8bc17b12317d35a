/*
 * Puts the main window together and ties its parts to one workspace, which is made here and shared
 * through context. The sidebar, the tabs, the chat and the pages read from that workspace and send
 * their changes back to it, and its view decides which page is in front. Effects connect it to the
 * outside: they start its follow(), fetch the code of the pages after a pause, and turn window
 * events into navigation, resumed chats or the settings. Sidebar and tab bar have boundaries of
 * their own, so a failure in one leaves the other standing.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import { ProfileModalProvider } from '../../agents/index.ts';
import { ChatNews, ChatPane, ChatTabBar, RestoreBanner } from '../../chat/index.ts';
import { useUpdateHoldsChats } from '../../engine/index.ts';
import { fetchPagesAhead } from '../../fetched.tsx';
import { useModelCatalogRefresh } from '../../providers/index.ts';
import { SessionManagementProvider } from '../../sessions/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { Boundary, holdsCommand } from '../../ui/index.ts';
import { Sidebar } from '../sidebar/sidebar.tsx';
import { HistoryDialog } from './history-dialog.tsx';
import { followNavigation } from './navigation.ts';
import { usePageFocus } from './page-focus.ts';
import { PageStack } from './page-stack.tsx';
import { PAGES } from './pages.tsx';
import { ScenariosPage } from './scenarios-page.tsx';
import { createWorkspace, WorkspaceContext } from './workspace.ts';
import './layout.css';
import { all, onWindowEvent } from '../../window-events.ts';

/** The code of the pages waits until the start, which needs the processor, is over. */
const CALM_MS = 2000;

export interface LayoutProps {
  /** How the engine is reached at the start. */
  connectionMode: ConnectionMode;
  onLocalBackendFailure?(failure: LocalBackendFailure): void;
  /** Another profile is in front: what was said of the last one's engine no longer holds. */
  onBackendRecoveryScopeChanged?(): void;
}

/** The main screen: the sidebar, the open conversations, and one page in front. The workspace stands above all their boundaries. */
export default function Layout(props: LayoutProps) {
  const { connectionMode, onLocalBackendFailure, onBackendRecoveryScopeChanged } = props;
  // The initialiser runs for the first render only, so a later change of connectionMode doesn't
  // replace the workspace and its tabs.
  const [workspace] = useState(() => createWorkspace(connectionMode));
  const view = useStore(workspace);
  const { openSettings } = useSettingsModal();
  const { tabs } = workspace;
  const stage = useRef<HTMLElement>(null);

  const engineUpdating = useUpdateHoldsChats();
  useModelCatalogRefresh(view.activeProfile);
  // The callback is for a chat that was covered by the sign-in gate: activating its run again once
  // the gate is gone lets the chat carry on. Other pages get the focus on their heading.
  usePageFocus(stage, view.page, () => void tabs.handleActivateRun(tabs.view().activeRunId));

  // What follow() returns is handed to React as the cleanup, so the following ends with the
  // layout.
  useEffect(() => workspace.follow(), [workspace]);
  // Leaving before the time is up cancels the fetch.
  useEffect(() => {
    const timer = setTimeout(fetchPagesAhead, CALM_MS);
    return () => clearTimeout(timer);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the change of the profile is the news.
  useEffect(() => onBackendRecoveryScopeChanged?.(), [view.activeProfile]);

  useEffect(() => {
    function onKey(event: KeyboardEvent) {
      // A comma typed while an input method is composing belongs to the text, so it is left alone.
      if (event.key !== ',' || !holdsCommand(event) || event.isComposing) return;
      event.preventDefault();
      // The profile is read when the key is pressed, so the listener needn't be attached again for
      // each change of profile.
      openSettings(undefined, { profile: workspace.get().activeProfile });
    }
    // The three listeners are taken off together by the one function that all() gives back.
    return all(
      onWindowEvent('keydown', onKey),
      onWindowEvent('navigation:goto', (event) => followNavigation(workspace, event)),
      onWindowEvent('conversation:open', ({ detail: { sessionId, title } }) =>
        tabs.handleResumeSession(sessionId, undefined, { title }),
      ),
    );
  }, [workspace, tabs, openSettings]);

  // Keeps its identity until the list of profiles changes; an id that isn't in the list gives
  // undefined.
  const getAppearance = useCallback(
    (id: string) => view.profiles.find((profile) => profile.id === id),
    [view.profiles],
  );

  // The chat stays mounted behind other pages and is only told whether it is shown, unlike pages
  // in the stack, which are made anew for another profile or connection.
  const screen = (
    <SessionManagementProvider profile={view.activeProfile} source={view.mode} revision={view.revision} tabs={tabs}>
      <div className="window">
        <Boundary slim="nav">
          <Sidebar workspace={workspace} />
        </Boundary>
        <Boundary slim="tabbar">
          <ChatTabBar tabs={tabs} shown={view.page === 'chat'} getAppearance={getAppearance} />
        </Boundary>
        <main ref={stage} className="page stage">
          <RestoreBanner tabs={tabs} />
          <ChatPane
            backendUpdateRunning={engineUpdating}
            onLocalBackendFailure={onLocalBackendFailure}
            tabs={tabs}
            onOpenWorkScenarios={workspace.openWorkScenarios}
            shown={view.page === 'chat'}
          />
          <ScenariosPage workspace={workspace} />
          <PageStack pages={PAGES} view={view} />
        </main>
      </div>
      <ChatNews tabs={tabs} />
      <HistoryDialog workspace={workspace} />
    </SessionManagementProvider>
  );
  // The workspace context is outermost because pages deep in the stack, such as the one for
  // agents, take the workspace from it and expect it to be there.
  return (
    <WorkspaceContext value={workspace}>
      <ProfileModalProvider
        profiles={view.profiles}
        reload={workspace.reloadProfiles}
        deleteProfile={workspace.deleteProfile}
      >
        {screen}
      </ProfileModalProvider>
    </WorkspaceContext>
  );
}
