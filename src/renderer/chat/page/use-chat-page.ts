import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import { joined, t, useI18n } from '../../i18n/index.ts';
import { watchBackground } from '../../quitting/index.ts';
import { useStore } from '../../store.ts';
import { toast } from '../../ui/index.ts';
import { usePolling } from '../../use-polling.ts';
import { abandonBatches } from '../delegation/index.ts';
import { type DraftBinding, hasContent, onEmptied } from '../drafts/index.ts';
import { isFolderGone, useContextFolder } from '../folder/index.ts';
import { lastQuestion } from '../outbox/index.ts';
import {
  type ChatReadinessResult,
  signalChatReadinessInvalidated,
  useChatReadiness,
  useManagedRelayFlag,
} from '../readiness/index.ts';
import { isNamedRoute, useChatModel } from '../route/index.ts';
import { type ChatMessage, isEndUnknown, isFromModel } from '../rows/index.ts';
import type { ChatRunActivity, StoredRows } from '../runs/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import {
  dashboardChatEnabledForConnection,
  legacyAsks,
  useChatIPC,
  useDashboardChatTransport,
} from '../transport/index.ts';
import { playFinishChime } from './chime.ts';
import { useChatConnection } from './connection.ts';
import { useEarlierRows } from './earlier-rows.ts';
import { createPage } from './page.ts';
import { useNews } from './use-news.ts';
import { useReports } from './use-reports.ts';
import { isBusy, workOf } from './work.ts';

const READ_AGAIN_MS = 60_000;

export interface ChatPageProps {
  tabs: ChatTabs;
  runId: string;
  profile: string;
  activity: ChatRunActivity;
  draftBinding: DraftBinding;
  /** The rows and the stored conversation that the page starts with. */
  initialMessages?: readonly ChatMessage[];
  initialSessionId: string | null;
  /** The engine may be at work on what an earlier page sent. */
  cutOff?: boolean | undefined;
  /** Reads the rows before those. */
  earlierMessages?: StoredRows['earlier'];
  /** The tab was closed while its work went on: nothing is shown, and nobody is asked anything. */
  backgroundClosed: boolean;
  backendUpdateRunning: boolean;
  onLocalBackendFailure?: (failure: LocalBackendFailure) => void;
}

/** A chat page's work: its state, its way to the engine, and what it tells others. */
export function useChatPage(props: ChatPageProps) {
  const { tabs, runId, profile, activity, draftBinding, backgroundClosed, backendUpdateRunning } = props;
  const { t } = useI18n();
  const [page] = useState(() => createPage({ ...props, outbox: tabs.outboxOf(runId) }));
  const { store, queue, transcript } = page;
  const state = useStore(store);
  const waiting = useSyncExternalStore(queue.subscribe, queue.view);

  useEarlierRows(page.earlierRows);

  const connection = useChatConnection();
  const mode = connection.loaded ? connection.mode : undefined;
  const { initialSessionId } = page;
  const folder = useContextFolder({ profile, activity, initialSessionId, sessionId: state.sessionId, mode });
  useEffect(() => {
    if (folder.known) tabs.handleTabProject(runId, folder.path);
  }, [tabs, runId, folder.known, folder.path]);

  const model = useChatModel({
    profile,
    activity,
    initialSessionId,
    sessionId: state.sessionId,
    barrier: page.modelBarrier,
    isUntouched: () =>
      transcript.rows().length === 0 && queue.view().entries.length === 0 && !hasContent(draftBinding.read()),
    answering: state.loading,
    answers() {
      const rows = transcript.rows();
      return rows.length > 0 ? rows.filter(isFromModel).length : undefined;
    },
  });
  const { session, route } = model;
  // biome-ignore lint/correctness/useExhaustiveDependencies: that the engine had to guess was said of the route before.
  useLayoutEffect(store.forgetWindowGuess, [
    profile,
    connection.mode,
    route.provider,
    route.model,
    route.baseUrl,
    route.apiMode,
  ]);
  const checked = useChatReadiness(
    { profile, modelOverride: session.override ?? undefined, ...route },
    model.routeKnown,
  );
  const lacksKeyInVain = model.givenUp && checked.code === 'MISSING_API_KEY';
  const routeReadiness: ChatReadinessResult = lacksKeyInVain
    ? { ok: false, code: 'MODEL_GIVEN_UP', fixLocation: 'models' }
    : checked;
  const outage = routeReadiness.code === 'MODEL_OUTAGE';
  const readiness: ChatReadinessResult = backendUpdateRunning
    ? { ok: false, code: 'BACKEND_UPDATING', message: t('chat.backendUpdating') }
    : model.switching
      ? { ok: false, code: 'MODEL_SWITCHING', message: t('chat.modelSwitch.blockingInput') }
      : folder.unavailable
        ? { ok: false, code: 'CONTEXT_FOLDER_UNAVAILABLE', message: t('chat.contextFolderSwitch.unavailableBlocking') }
        : routeReadiness;

  const relay = useManagedRelayFlag();
  const transport = useDashboardChatTransport({
    enabled: dashboardChatEnabledForConnection(connection.loaded, connection.mode, connection.preference),
    fallbackOnUnavailable: connection.preference === 'auto',
    onDashboardUnavailable: (reason) =>
      toast(joined(t('chat.dashboardUnavailableFallback'), reason), {
        id: 'dashboard-unavailable-fallback',
        durationMs: 8000,
      }),
    connectionMode: connection.mode,
    profile,
    ...route,
    sessionRoutePinned: session.override !== null,
    whenRouteKnown: session.whenLoaded,
    ostrelSessionId: state.sessionId,
    contextFolder: folder.path,
    isOfOtherEngine: () => tabs.isOfOtherEngine(runId),
    onSessionResumed: () => tabs.handleRunResumed(runId),
    isContextFolderGone: (path) => isFolderGone(path, mode),
    onContextFolderUnavailable: folder.markUnavailable,
    // Asked for when a failure is worded, which may be long after this was drawn.
    get managedRelay() {
      return relay.current;
    },
    runActivity: activity,
    activeTurnRef: page.activeTurn,
    transcript,
    setOstrelSessionId: store.setSessionId,
    setIsLoading: page.setIsLoading,
    setToolProgress: store.setToolProgress,
    setUsage: store.setUsage,
    onBeforeWorkSubmit() {
      void relay.refresh();
      return page.reserveChatActivity();
    },
    onUnsubmittedMessage: page.giveBack,
    onStoreRead: (stored) => page.outbox.noteRead(lastQuestion(stored)),
    onLocalBackendFailure: props.onLocalBackendFailure,
    onRouteConverged: signalChatReadinessInvalidated,
    onSessionRoutePinned: session.pin,
    onRouteMismatch: session.followEngine,
    routeMismatchMessage,
    onAgentTitle: (title) => reports.onAgentTitle(title),
    onAgentStatus: (status) => store.setAgentStatus(status, t),
    startupFailureMessage: t('errors.backendMessageNotSent'),
  });
  useLayoutEffect(() =>
    page.update({
      transport,
      engineIsOurs: connection.mode === 'local',
      isAway: () => tabs.isAwayFromEngine(runId),
      connected: connection.loaded,
      outage,
      backendUpdating: backendUpdateRunning,
      profile,
      route,
      modelOverride: session.override,
      contextFolder: folder.path,
      managedRelay: relay,
    }),
  );

  const { takeUp } = transport;
  const takesUp = props.cutOff === true && transport.enabled;
  // What an engine elsewhere asked just before a quit still waits there.
  const mayHaveAsked = connection.loaded && connection.mode !== 'local' && transport.enabled;
  useEffect(() => {
    if (takesUp || mayHaveAsked) void takeUp(!takesUp);
  }, [takesUp, mayHaveAsked, takeUp]);

  const legacy = useChatIPC(page.legacy);
  const work = workOf({
    loading: state.loading,
    legacyAsks: legacyAsks(legacy),
    engine: transport,
    queue: waiting,
    dispatching: 0,
  });
  const approval = legacy.approval ?? transport.approval;
  const secret = legacy.secrets[0] ?? transport.secret;
  // Before the reports: they may take the tab away that has just ended its work behind a closed one.
  useNews(page, { tabs, runId, work, approval, secret });
  const reports = useReports(page, {
    runId,
    tabs,
    sessionId: state.sessionId,
    pendingWork: work !== 'none',
    activityKnown: transport.activityKnown || legacy.activityKnown,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have cleared the way for the queue.
  useEffect(queue.pump, [queue, work, transport.queueParked, outage, backendUpdateRunning]);
  useEffect(() => page.start(), [page]);
  useLayoutEffect(() => {
    if (backgroundClosed) page.leaveToBackground();
  }, [page, backgroundClosed]);

  const wasLoading = useRef(false);
  useEffect(() => {
    if (wasLoading.current && !state.loading) {
      playFinishChime();
      page.outbox.releaseEnded();
      void watchBackground();
    }
    wasLoading.current = state.loading;
  }, [page, state.loading]);
  const rests = connection.loaded && !state.loading;
  useEffect(() => {
    if (rests) void page.lookForMessages();
  }, [page, rests]);
  // An engine elsewhere works on while nobody listens here. To resume the chat for that would take it from another Quorvel.
  const readAgain = async () => isEndUnknown(transcript.rows()) && transport.catchUp(true);
  usePolling(readAgain, READ_AGAIN_MS, connection.loaded && connection.mode !== 'local' && !isBusy(work));
  /** Once the engine here rests, or is gone, the store has all that will ever be told of what went on in the background. */
  async function endBackground(): Promise<void> {
    if (await window.ostrelAPI.isServerAtWork(profile).catch(() => true)) return;
    await transport.catchUp(true);
    transcript.update(abandonBatches);
  }
  useEffect(() => onEmptied(draftBinding, page.outbox.releaseSeen), [page, draftBinding]);
  useEffect(() => draftBinding.subscribe(page.outbox.dropTakenAway), [page, draftBinding]);

  return {
    page,
    state,
    waiting,
    transport,
    readiness,
    model,
    work,
    approval,
    secret,
    folder,
    mode,
    connected: connection.loaded,
    remoteMode: connection.mode !== 'local',
    connection,
    endBackground: connection.loaded && connection.mode === 'local' && !isBusy(work) ? endBackground : undefined,
  };
}

/** Why a message that asked for another model wasn't sent. */
function routeMismatchMessage(live: { provider: string; model: string }): string {
  return isNamedRoute(live)
    ? t('chat.routeMismatch', undefined, { model: live.model })
    : t('chat.routeMismatchUnconfirmed');
}
