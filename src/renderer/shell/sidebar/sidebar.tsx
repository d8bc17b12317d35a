/*
 * Lays out the app's side navigation: pages at the top, recent conversations in the middle, and
 * notices and the profile menu at the foot. It gathers state from the workspace store, the chat
 * tabs and the settings hooks, derives from it which row is current, and passes the rest down as
 * props. Clicks go back through the workspace and its tabs, or open a modal, and the new state
 * then redraws the rows. Whether the sidebar is folded decides the form of nearly every part and
 * stops the list from being open.
 */
import { type ComponentProps, useCallback, useMemo, useRef } from 'react';
import { SidebarAccount } from '../../account/index.ts';
import { useProfileModal } from '../../agents/index.ts';
import { loadingSessionIds, sessionMarks, useChatTabs } from '../../chat/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { HISTORY_DIALOG_ID, useSessionManagement } from '../../sessions/index.ts';
import {
  BoxUnreadDot,
  DesktopUpdateRow,
  useArtifactDistribution,
  useBoxUnread,
  useSettingsModal,
} from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { classes, Icon, type IconName, shortcut } from '../../ui/index.ts';
import { PAGES } from '../layout/pages.tsx';
import { SCENARIOS_PAGE, type Workspace } from '../layout/workspace.ts';
import { RecentSessions } from '../recent/recent-sessions.tsx';
import type { SidebarSessionRow } from '../recent/rows.ts';
import { EngineUpdate } from './engine-update.tsx';
import { ProfileSwitcher } from './profile-switcher.tsx';
import { ScrollThumb } from './scroll-thumb.tsx';
import { useFolded } from './use-folded.ts';

/**
 * Worked out once, as PAGES is a module constant. Used twice: for the entries of the profile menu,
 * and to mark its button as current when one of these pages is in front.
 */
const managementPages = PAGES.filter(({ place }) => place === 'management');

export function Sidebar({ workspace }: { workspace: Workspace }) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const online = useArtifactDistribution() === 'online';
  const { openProfile } = useProfileModal();
  const { page, activeProfile, profiles, mode, revision, historyShown } = useStore(workspace);
  const distribution = useArtifactDistribution();
  // The second argument holds only for a local engine and once the distribution is known.
  const hasUnread = useBoxUnread(activeProfile, mode === 'local' && distribution !== 'unknown');
  // May be absent, in which case the list of conversations isn't rendered.
  const management = useSessionManagement();
  const { tabs, goTo } = workspace;
  const { runs, activeRunId, resumingSessionId, unseenSessions } = useChatTabs(tabs);
  // Memoised for its identity as much as for the work: useRecentSessions has its set of loading
  // ids among its effect dependencies, and a new set on each render would run those effects again.
  const loading = useMemo(() => loadingSessionIds(runs), [runs]);
  const marks = useMemo(() => sessionMarks(runs, unseenSessions), [runs, unseenSessions]);
  // Null both without an active run and for a run that has no session id yet. Either way the chat
  // page counts as a blank chat.
  const currentSessionId = runs.find((run) => run.runId === activeRunId)?.sessionId ?? null;
  const inBlankChat = page === 'chat' && !currentSessionId;
  // The open conversation is marked in the list below, so its page is only pointed to.
  const inConversation = page === 'chat' && currentSessionId !== null;
  // Folding leaves the list mounted but passes open as false, and useRecentSessions reads nothing
  // while it isn't open.
  const [collapsed, toggle] = useFolded();
  // Shared by the list and ScrollThumb, so both must refer to the same scrolling element.
  const scrollRoot = useRef<HTMLDivElement>(null);

  // Stays the same function while tabs does, so that memoised rows such as SessionRow aren't
  // redrawn for a new callback.
  const openSession = useCallback(
    (sessionId: string, row: SidebarSessionRow) => void tabs.handleResumeSession(sessionId, undefined, row),
    [tabs],
  );
  // Returns to the run that is already active, rather than starting a new chat.
  const continueChat = () => void tabs.handleActivateRun(activeRunId);
  const toggleLabel = t(collapsed ? 'navigation.expandSidebar' : 'navigation.collapseSidebar');

  // Builds one navigation row. The label is also its key, so labels drawn side by side must
  // differ. When folded the visible text is left out, and the label goes into aria-label and the
  // tooltip instead. more is spread last and can therefore override what stands before it, even
  // the click.
  const item = (
    icon: IconName,
    label: string,
    current: 'page' | 'location' | false,
    onClick: () => void,
    keys?: string,
    more?: ComponentProps<'button'>,
  ) => (
    <button
      key={label}
      type="button"
      className="row"
      aria-current={current || undefined}
      {...(collapsed && { 'aria-label': label, 'data-tip': label })}
      onClick={onClick}
      {...more}
    >
      <Icon name={icon} />
      {!collapsed && <span className="fill cut">{label}</span>}
      {!collapsed && keys && <kbd>{keys}</kbd>}
    </button>
  );

  // An open conversation gives the chat row 'location' while unfolded, since the list holds the
  // real current entry, and 'page' once folded. The list's key joins profile, mode and revision,
  // so a change in one of them mounts it anew with empty state; written as JSON, the parts can't
  // run into each other. The history row opens a dialog instead of a page and is never current,
  // but tells through its ARIA attributes whether that dialog is shown.
  return (
    <nav className={classes('nav', collapsed && 'folded')} aria-label="Quorvel">
      <div className="brand">
        {!collapsed && (
          <>
            <Icon name="logo" size={20} strokeWidth={2.2} className="logo" />
            <span className="fill">Quorvel</span>
          </>
        )}
        {/* The same button in both states, so that it keeps the focus */}
        <button
          type="button"
          className={collapsed ? 'row' : 'icon-btn'}
          aria-label={toggleLabel}
          aria-expanded={!collapsed}
          data-tip={toggleLabel}
          onClick={toggle}
        >
          {collapsed && <Icon name="logo" size={20} strokeWidth={2.2} className="logo" />}
          <Icon name="panel" className="mirror" />
        </button>
      </div>
      {item('compose', t('navigation.newChat'), inBlankChat && 'page', tabs.handleNewChat, shortcut('N'))}
      {item('chat', t('navigation.chat'), inConversation && (collapsed ? 'page' : 'location'), continueChat)}
      {item('briefcase', t('navigation.workScenarios'), page === SCENARIOS_PAGE && 'page', () => goTo(SCENARIOS_PAGE))}
      {PAGES.filter(({ place }) => place === 'pinned').map(({ name, icon, labelKey }) =>
        item(icon, t(labelKey), page === name && 'page', () => goTo(name)),
      )}
      <div className="chats">
        <div ref={scrollRoot} className="scroll">
          {management && (
            <RecentSessions
              key={JSON.stringify([activeProfile, mode, revision])}
              open={!collapsed}
              management={management}
              currentSessionId={currentSessionId}
              inChat={page === 'chat'}
              loadingSessionIds={loading}
              marks={marks}
              resumingSessionId={resumingSessionId}
              onSelect={openSession}
              scrollRoot={scrollRoot}
            />
          )}
        </div>
        <ScrollThumb of={scrollRoot} />
      </div>
      <div className="foot">
        {item('history', t('navigation.allChats'), false, () => workspace.showHistory(true), shortcut('K'), {
          'aria-haspopup': 'dialog',
          'aria-expanded': historyShown,
          'aria-controls': HISTORY_DIALOG_ID,
        })}
        <DesktopUpdateRow compact={collapsed} />
        <EngineUpdate profile={activeProfile} compact={collapsed} />
        {online && <SidebarAccount profile={activeProfile} compact={collapsed} />}
        <ProfileSwitcher
          activeProfile={activeProfile}
          profiles={profiles}
          reload={workspace.reloadProfiles}
          onSwitch={workspace.switchProfile}
          onEdit={openProfile}
          compact={collapsed}
          current={managementPages.some(({ name }) => name === page)}
          onAccount={online ? () => openSettings('account', { profile: activeProfile }) : undefined}
          managementActions={[
            ...managementPages.map(({ name, icon, labelKey }) => ({
              label: t(labelKey),
              icon,
              current: name === page,
              // These pages have no row of their own in the sidebar, so this menu is where it
              // leads to them.
              onSelect: () => goTo(name),
            })),
            {
              label: t('navigation.settings'),
              icon: 'gear',
              mark: hasUnread && <BoxUnreadDot />,
              // No section is named, unlike the account entry, which asks for 'account'. The
              // active profile goes along in both cases.
              onSelect: () => openSettings(undefined, { profile: activeProfile }),
            },
          ]}
        />
      </div>
    </nav>
  );
}
