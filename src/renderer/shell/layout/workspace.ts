import { createContext } from 'react';
import type { ConnectionMode, PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { letterOf } from '../../../shared/letter-of.ts';
import { afterTyping } from '../../after-typing.ts';
import { switchEngineTo } from '../../agents/index.ts';
import { createChatTabs, type HistoryConnection, noteEngine, type WorkScenarioRequest } from '../../chat/index.ts';
import { readConnectionConfig } from '../../connection/index.ts';
import { quoted, t } from '../../i18n/index.ts';
import { createLatest } from '../../latest.ts';
import { pause } from '../../pause.ts';
import { type Ending, keepsWords, type Loss, nameInQuitQuestion } from '../../quitting/index.ts';
import { readAgain } from '../../read-again.ts';
import { refusalOf } from '../../refusal.ts';
import { createStore } from '../../store.ts';
import { holdsCommand, isCovered } from '../../ui/index.ts';
import { all, onWindowEvent, raise } from '../../window-events.ts';
import { createDraftScopes, engineOf, isTransportChange } from './draft-scopes.ts';
import type { ExtensionTab, ScenarioTab } from './scenario-tabs.ts';
import { firstProfile, keepShownProfile } from './shown-profile.ts';

const FOLLOW_MS = 2000;
/** How long an engine may take to end what it says when Quorvel quits. */
const STOPPING_MS = 2000;

export const SCENARIOS_PAGE = 'work-scenarios';

export interface WorkspaceView {
  /** The page that is shown, by name; "chat" is always there. */
  readonly page: string;
  /** Pages keep what they hold from their first visit on. */
  readonly visited: readonly string[];
  readonly scenarioTab: ScenarioTab;
  /** The chat that the scenarios fill. Its words are made when it is drawn. */
  readonly scenarioRequest?: Pick<WorkScenarioRequest, 'serial' | 'scenarioId' | 'binding'> & {
    title?: string;
    config?: PublicConnectionConfig;
  };
  /** A scenario that was chosen in an empty chat lies over that chat. */
  readonly homeScenarioOpen?: boolean;
  /** Another number each time that the managed skills are asked for. */
  readonly managedSkillEntry?: number;
  /** The dialog with all chats lies over the page. */
  readonly historyShown: boolean;
  readonly activeProfile: string;
  readonly profiles: readonly ProfileSummary[];
  /** What session ids and history belong to; another record after each change. */
  readonly connection: HistoryConnection;
  readonly mode?: ConnectionMode;
  /** Raised by every change of connection, data root or sign-in, but not by the first read. */
  readonly revision: number;
  /** Changes with what the connection leads to. */
  readonly identity: string;
}

export type Workspace = ReturnType<typeof createWorkspace>;

/** For the few pages that work on the window itself. */
export const WorkspaceContext = createContext<Workspace | null>(null);

/**
 * What the main screen works with: page, profile, connection and tabs. Every change counts at once. `mode` is what the
 * start has found out about the connection: without it, all that belongs to one is read again once it is known.
 */
export function createWorkspace(mode?: ConnectionMode) {
  const api = window.ostrelAPI;
  const store = createStore<WorkspaceView>({
    page: 'chat',
    visited: ['chat'],
    scenarioTab: 'scenarios',
    historyShown: false,
    activeProfile: 'default',
    profiles: [],
    connection: {},
    mode,
    revision: 0,
    identity: '',
  });
  const view = store.get;
  const scopeOf = createDraftScopes();
  let known: PublicConnectionConfig | undefined;
  const profileReads = createLatest();
  /** What hangs on the next list that can be read. */
  let decide: ((profiles: readonly ProfileSummary[]) => void) | undefined;
  let managedSkillEntries = 0;

  function change(next: Partial<WorkspaceView>): void {
    store.set({ ...view(), ...next });
  }

  function show(page: string): void {
    if (page === view().page) return;
    change({ page, visited: view().visited.includes(page) ? view().visited : [...view().visited, page] });
    void reloadProfiles();
  }

  function goTo(page: string): void {
    closeHomeScenario();
    if (page === SCENARIOS_PAGE) openWorkScenarios(tabs.view().activeRunId);
    // An engine that is reached by its address has no toolsets to set, only MCP servers.
    else if (page === 'tools' && view().mode !== 'local' && view().mode !== 'ssh') openExtension('mcps');
    else show(page);
  }

  /** With a scenario, only its dialog comes up, and the chat stays in sight. */
  function openWorkScenarios(runId: string, scenarioId: string | null = null): void {
    const run = tabs.view().runs.find((other) => other.runId === runId);
    if (run) {
      const serial = (view().scenarioRequest?.serial ?? -1) + 1;
      const title = run.title ?? run.firstMessageTitle;
      change({ scenarioRequest: { serial, scenarioId, binding: tabs.draftOf(run), title, config: known } });
    }
    change({ scenarioTab: 'scenarios', homeScenarioOpen: scenarioId !== null });
    if (scenarioId === null) show(SCENARIOS_PAGE);
  }

  function closeHomeScenario(): void {
    if (view().homeScenarioOpen) change({ homeScenarioOpen: false });
  }

  /** Back from another tab of the page: the chat to fill stays the same. */
  function showScenarios(): void {
    if (!view().scenarioRequest) openWorkScenarios(tabs.view().activeRunId);
    change({ scenarioTab: 'scenarios' });
    show(SCENARIOS_PAGE);
  }

  function openExtension(scenarioTab: ExtensionTab, managed = false): void {
    change({ scenarioTab, managedSkillEntry: managed ? managedSkillEntries++ : undefined });
    show(SCENARIOS_PAGE);
  }

  function setActiveProfile(activeProfile: string): void {
    if (activeProfile === view().activeProfile) return;
    change({ activeProfile });
    void reloadProfiles().then(keepShown);
  }

  function keepShown(profiles: readonly ProfileSummary[] | undefined): void {
    if (profiles) keepShownProfile(view().activeProfile, profiles);
  }

  const tabs = createChatTabs({
    activeProfile: () => view().activeProfile,
    setActiveProfile,
    showChat: () => goTo('chat'),
    historyConnection: () => view().connection,
    latestSession,
    readHistory: (sessionId, profile, from) => api.getSessionMessagesSlice(sessionId, profile, from),
  });

  /** A far engine that is slow to say so holds nobody up. */
  function latestSession(id: string, profile: string): Promise<string> {
    const found = api.followSessions([id], profile).then(([followed]) => followed?.session.id ?? id);
    const overdue = new Promise<string>((resolve) => setTimeout(resolve, FOLLOW_MS, id));
    return Promise.race([found.catch(() => id), overdue]);
  }

  /** Reads the profiles again. A failure keeps the list, and more attempts follow; only the latest reading counts. */
  async function reloadProfiles(): Promise<readonly ProfileSummary[] | undefined> {
    const isNewest = profileReads.begin();
    const read = async () => {
      const profiles: ProfileSummary[] = await api.listProfiles();
      if (isNewest()) showProfiles(profiles);
      return profiles;
    };
    return read().catch(() => void readAgain(read, isNewest));
  }

  function showProfiles(profiles: readonly ProfileSummary[]): void {
    change({ profiles });
    const decideNow = decide;
    decide = undefined;
    decideNow?.(profiles);
  }

  /** The window shows the profile at once, and goes back if the engine refuses it. Answers why. */
  async function switchProfile(profile: string, toChat = false): Promise<string | undefined> {
    const { page } = view();
    const { tryProfile, handleChatWithProfile, handleSelectProfile } = tabs;
    const settle = tryProfile(() => (toChat ? handleChatWithProfile : handleSelectProfile)(profile));
    if (page === 'chat') tabs.showActive();
    const refusal = await switchEngineTo(profile);
    if (refusal !== undefined) await afterTyping();
    const wentBack = settle(refusal === undefined);
    if (wentBack && toChat && view().page === 'chat') show(page);
    return refusal;
  }

  /** Its tabs close first: each would start its server again. They come back if the engine keeps it. */
  async function deleteProfile(profile: string): Promise<{ success: boolean; error?: string }> {
    const isActive = view().activeProfile === profile;
    const settle = isActive && tabs.tryProfile(() => tabs.handleSelectProfile('default'));
    const settleTabs = tabs.closeTabsOfProfile(profile);
    const result = await api.deleteProfile(profile).catch((failure) => ({ success: false, error: refusalOf(failure) }));
    await reloadProfiles();
    const isGone = view().profiles.every(({ id }) => id !== profile);
    settleTabs(isGone);
    if (!settle) return result;
    if (!isGone) await afterTyping();
    settle(isGone);
    return result;
  }

  async function adoptFirstProfile(): Promise<void> {
    decide = (profiles) => {
      const first = firstProfile(profiles);
      if (first && first !== 'default') tabs.adoptInitialProfile(first);
      keepShown(profiles);
    };
    await reloadProfiles();
  }

  /** What was learned under the connection so far no longer belongs to it. */
  function renewConnection(config?: PublicConnectionConfig): void {
    const mode = config?.mode ?? view().mode;
    const identity = config?.identityRevision ?? view().identity;
    const engine = config ? engineOf(config) : view().connection.identity;
    change({ mode, connection: { mode, identity: engine }, revision: view().revision + 1, identity });
  }

  /** Each engine has profiles of its own. On one that it lacks, every page would only fail. */
  async function adoptProfilesOf(identity: string): Promise<void> {
    decide = (profiles) => {
      const { activeProfile } = view();
      if (view().identity !== identity || activeProfile === 'default') return;
      if (profiles.every(({ id }) => id !== activeProfile)) tabs.handleSelectProfile('default');
    };
    await reloadProfiles();
  }

  function onConnectionChanged(config: PublicConnectionConfig): void {
    const isOtherEngine = config.identityRevision !== view().identity;
    if (isTransportChange(known, config)) tabs.drafts.invalidatePreparations();
    else tabs.drafts.changeConnection(scopeOf(config));
    known = config;
    noteEngine(config);
    renewConnection(config);
    if (isOtherEngine) void adoptProfilesOf(view().identity).then(tabs.giveBackUnsent);
    if (view().page === 'tools') goTo('tools');
  }

  async function readConnection(): Promise<void> {
    const config: PublicConnectionConfig | undefined = await readConnectionConfig().catch(() => undefined);
    if (!config || known) return; // A change that was heard meanwhile is newer than this answer.
    tabs.drafts.identifyConnection(scopeOf(config));
    known = config;
    noteEngine(config);
    const { mode, identityRevision: identity } = config;
    // The same record: it is the connection of before, which only gets its name, and whatever was chosen meanwhile goes on.
    change({ mode, identity, connection: Object.assign(view().connection, { mode, identity: engineOf(config) }) });
  }

  const unlessCovered = (command: () => unknown) => () => void (isCovered() || command());
  const openChat = unlessCovered(() => tabs.handleNewChat());
  /** From another page it leads back: nobody closes a chat that isn't in sight. */
  const closeActiveTab = unlessCovered(() =>
    view().page === 'chat' ? tabs.closeTab(tabs.view().activeRunId) : tabs.showActive(),
  );
  const searchHistory = () => {
    if (!isCovered()) showHistory(true);
    else if (view().historyShown) raise('conversations:search-again');
  };
  const commandKeys: Record<string, (() => void) | undefined> = { N: openChat, W: closeActiveTab, K: searchHistory };

  /**
   * The menu's keys act at once. On their way through the main process they would come late, and close the tab that
   * was opened since, or leave what is typed next in the chat before.
   */
  function onKey(event: KeyboardEvent): void {
    const { altKey, shiftKey, isComposing, defaultPrevented, repeat } = event;
    const command = commandKeys[letterOf(event) ?? ''];
    if (!command || !holdsCommand(event) || altKey || shiftKey || isComposing || defaultPrevented) return;
    event.preventDefault();
    if (!repeat) command();
  }

  function answersLostBy(ending: Ending): Loss | undefined {
    // The answers go on with it.
    if (ending === 'quit' && window.shellInfo?.outlivesWindow) return undefined;
    const count = tabs.answersEndingWithQuorvel();
    if (count === 0) return undefined;
    const text = t('common.quitting.answers', undefined, { count });
    if (keepsWords(ending)) return { text, isAnswers: true }; // it may still be refused
    return {
      text,
      isAnswers: true,
      saving: { save: () => Promise.race([tabs.stopAnswers(), pause(STOPPING_MS)]), failed: text },
    };
  }

  /** While it is at an answer, the engine can't tell of them. */
  function helpersLostBy(ending: Ending): Loss | undefined {
    const isOurs = view().mode === 'local' && tabs.awaitsHelpers();
    return isOurs && answersLostBy(ending) ? { text: t('common.quitting.background') } : undefined;
  }

  function draftsLostBy(ending: Ending): Loss | undefined {
    // The account's data root keeps the words.
    const drafts = tabs.unsentDrafts().filter(({ text }) => !keepsWords(ending) || !text);
    if (drafts.length === 0) return undefined;
    return {
      text: t('common.quitting.drafts', undefined, {
        count: drafts.length,
        drafts: quoted(drafts.map(({ words }) => words)),
      }),
    };
  }

  const filesLostBy = (ending: Ending): Loss | undefined =>
    keepsWords(ending) && tabs.hasFilesBesideText() ? { text: t('common.quitting.files') } : undefined;

  const showHistory = (historyShown: boolean) => change({ historyShown });

  /** Follows the application until the returned function is called. */
  function follow(): () => void {
    const renew = () => renewConnection();
    const off = all(
      api.onConnectionConfigChanged((config) => onConnectionChanged(config as PublicConnectionConfig)),
      api.onRootContextInvalidated(renew),
      onWindowEvent('keydown', onKey),
      api.onMenuNewChat(openChat),
      api.onMenuSearchSessions(searchHistory),
      api.onMenuCloseTab(closeActiveTab),
      nameInQuitQuestion(answersLostBy),
      nameInQuitQuestion(helpersLostBy),
      nameInQuitQuestion(draftsLostBy),
      nameInQuitQuestion(filesLostBy),
      onWindowEvent('auth:changed', renew),
      onWindowEvent('backup-imported', ({ detail: { profiles, active } }) => {
        for (const profile of profiles) void tabs.handleHistoryReplaced(profile);
        void reloadProfiles();
        if (!active) return;
        tabs.handleSelectProfile(active);
        void api.setActiveProfile(active).catch(() => {}); // Starts its gateway, with its jobs and messengers.
      }),
    );
    void readConnection().then(tabs.reopenTabs).then(tabs.giveBackUnsent);
    void adoptFirstProfile();
    return off;
  }

  return {
    tabs,
    get: store.get,
    subscribe: store.subscribe,
    goTo,
    showScenarios,
    openWorkScenarios,
    closeHomeScenario,
    openExtension,
    showHistory,
    reloadProfiles,
    switchProfile,
    deleteProfile,
    follow,
  };
}
