import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { fetched } from '../../fetched.tsx';
import { ConfigHealthBanner } from '../../health/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Spinner } from '../../ui/index.ts';
import { usePolling } from '../../use-polling.ts';
import { FileDropArea } from '../attachments/index.ts';
import { SlashMenu } from '../commands/index.ts';
import { ChatInput } from '../composer/index.ts';
import { ActiveDelegationStrip, unfinishedBatches } from '../delegation/index.ts';
import { BalanceNotice } from '../failures/index.ts';
import { Approval, SecretCard } from '../questions/index.ts';
import { type ChatMessage, captionOf, isBubbleMessage } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import {
  type ChatScrollPosition,
  type RowActions,
  type TranscriptHandle,
  TranscriptView,
} from '../transcript/index.ts';
import { type Transcript, useTranscript } from '../transport/index.ts';
import { ChatEmptyState } from './empty-state.tsx';
import { useModelControls } from './model-controls.tsx';
import { NoModelNotice } from './no-model-notice.tsx';
import { QueuedMessages } from './queued-messages.tsx';
import { useUnheardNews } from './unheard-news.ts';
import { UnheardNotice } from './unheard-notice.tsx';
import { type ChatPageProps, useChatPage } from './use-chat-page.ts';
import { useChatVoice } from './use-chat-voice.ts';
import { useClearing } from './use-clearing.tsx';
import { useCommands } from './use-commands.ts';
import { usePanels } from './use-panels.tsx';
import './page.css';

const MessengerNote = fetched(async () => (await import('./messenger-note.tsx')).MessengerNote);

const BACKGROUND_LOOK_MS = 10_000;

interface ChatProps extends ChatPageProps {
  /** The tab is the chosen one. */
  active: boolean;
  /** It is, and the window shows the chat. */
  inSight?: boolean;
  /** The messenger in which the conversation goes on, too. */
  messenger?: string | undefined;
  /** Another conversation is about to take its place: what is typed now would be meant for that one. */
  leaving?: boolean;
  onOpenWorkScenarios?(runId: string, scenarioId?: string): void;
}

/** One chat tab. It stays mounted while its tab is hidden, so that a conversation goes on in the background. */
export const Chat = memo(function Chat(props: ChatProps) {
  const { tabs, runId, draftBinding, active, inSight = active, backgroundClosed, backendUpdateRunning } = props;
  const chat = useChatPage(props);
  const { page, state, waiting, transport, readiness, model, work, folder, mode, connected, remoteMode, connection } =
    chat;
  const { approval, secret } = chat;
  const voice = useChatVoice({ ...props, inSight }, chat);
  const controls = useModelControls(model, state.usage, props, connection);
  const { transcript, composer } = page;
  const clearing = useClearing({
    ...props,
    page,
    model,
    connected,
    sessionId: state.sessionId,
    pendingWork: work !== 'none',
    onCleared: () => folder.clear(transport),
  });
  const beside = usePanels({ profile: props.profile, page, folder, transport, mode, active, inSight });
  const { openSettings } = useSettingsModal();
  useCommands(page, {
    active,
    enabled: transport.enabled,
    profile: props.profile,
    mode,
    setFastMode: controls.setFastMode,
    onNewChat: tabs.handleNewChat,
    onClear: clearing.handleClear,
  });

  const onLeave = useCallback(
    (position: ChatScrollPosition) => tabs.handleScrollPositionChange(runId, position),
    [tabs, runId],
  );
  const [restorePosition] = useState(() => tabs.scrollPositions.get(runId));
  const view = useRef<TranscriptHandle>(null);
  useLayoutEffect(() => page.setInSight(inSight), [page, inSight]);
  useLayoutEffect(() => {
    page.follow.latest = () => view.current?.followLatest();
  }, [page]);

  const hasCommands = transport.enabled;
  const actions: RowActions = useMemo(
    () => ({
      mode,
      onApprove: page.handleApprove,
      onDeny: page.handleDeny,
      onAnswer: page.answerQuestion,
      onAnswerLeft: (text) => page.composer.current?.putBack(text),
      onSwitchToCustom: model.switchActiveModelToCustom,
      modelGivenUp: model.givenUp,
      onCheckKey: model.goToKey,
      onTopUp: () => openSettings('account', { accountView: 'recharge' }),
      onOpenResult: (rowId) => view.current?.jumpTo(rowId),
      onImageLimitCompact: hasCommands ? () => void page.handleSubmitOrQueue('/compress') : undefined,
      onImageLimitNewChat: tabs.handleNewChat,
    }),
    [mode, page, tabs, model.switchActiveModelToCustom, model.givenUp, model.goToKey, hasCommands, openSettings],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: another draft is another composer.
  useEffect(() => {
    tabs.handleInputReady(runId, composer.current);
    return () => tabs.handleInputReady(runId, null);
  }, [tabs, runId, composer, draftBinding, backgroundClosed]);

  const { catchUp } = transport;
  useEffect(() => {
    if (active) void catchUp();
  }, [active, catchUp]);
  const isHeard = transport.activityKnown;
  const conversationAt = { sessionId: state.sessionId, profile: props.profile, mode, isHeard, catchUp };
  const isUnheard = connected && mode !== 'local' && transport.enabled && !isHeard;
  const newsFrom = props.messenger !== undefined ? 'messenger' : isUnheard ? 'engine' : undefined;
  useUnheardNews(conversationAt, inSight && work === 'none' ? newsFrom : undefined);

  if (backgroundClosed) return null;
  // With models at hand, the line in the composer already says that none is chosen.
  const isToldBelow = readiness.code === 'NO_ACTIVE_MODEL' && model.hasReadyModels;
  const isUnconfigured = readiness.unconfigured && !state.usage?.choosesItself;
  const lacksModel = mode === 'local' && (readiness.code === 'NO_ACTIVE_MODEL' || isUnconfigured);
  const empty = <ChatEmptyState onOpenWorkScenarios={(scenarioId) => props.onOpenWorkScenarios?.(runId, scenarioId)} />;
  const conversation = (
    <FileDropArea className="chat" onFiles={(files) => composer.current?.addFiles(files)}>
      <ConfigHealthBanner
        active={active}
        profile={props.profile}
        toldBelow={readiness.code === 'MISSING_API_KEY' ? 'MODEL_KEY_MISSING' : undefined}
        onOpenDiagnose={() => openSettings('backend-diagnostics', { profile: props.profile })}
      />
      <TranscriptView
        ref={view}
        transcript={page.shown}
        profile={props.profile}
        empty={empty}
        isLoading={state.loading}
        toolProgress={state.progress?.text ?? null}
        requestWaits={approval !== null || secret !== null}
        actions={actions}
        restorePosition={restorePosition}
        onLeave={onLeave}
      />
      <div className="below">
        {active && model.mayBeOnRelay && <BalanceNotice />}
        {lacksModel && !isToldBelow && (
          <NoModelNotice
            hasReadyModels={model.hasReadyModels}
            onOpenBoxSettings={() => openSettings('box', { profile: props.profile })}
          />
        )}
        {/* In a messenger the gateway asks there, and is often seen in the middle of a step. */}
        {remoteMode && !props.messenger && work === 'none' && !transport.activityKnown && (
          <UnheardNotice transcript={transcript} onStop={page.stopUnheard} />
        )}
        <RunningTasks transcript={transcript} activity={props.activity} endBackground={chat.endBackground} />
        {approval && (
          <Approval
            key={approval.id}
            request={approval}
            sight={page.sight}
            onApprove={page.handleApprove}
            onDeny={page.handleDeny}
          />
        )}
        {secret && (
          <SecretCard key={secret.requestId} request={secret} onEnter={page.enterSecret} onRefuse={page.refuseSecret} />
        )}
        <QueuedMessages
          queue={waiting}
          blocked={waiting.stuck || transport.queueParked}
          resumeDisabled={state.loading || backendUpdateRunning || readiness.code === 'MODEL_OUTAGE'}
          onRemove={page.removeQueued}
          onResume={page.resumeBlockedQueue}
        />
        {props.messenger && <MessengerNote source={props.messenger} />}
        <div className="words" inert={props.leaving} aria-busy={props.leaving}>
          <ChatInput
            ref={composer}
            draftBinding={draftBinding}
            activity={props.activity}
            isLoading={state.loading}
            readiness={readiness}
            canSubmit={page.canSubmit}
            onSubmit={page.handleSubmitOrQueue}
            onQuickAsk={page.handleQuickAsk}
            onImageInterjection={page.interruptWithImage}
            onClearConversation={clearing.handleClear}
            commandMenu={(place) => <SlashMenu {...place} catalog={page.catalog} onOpen={page.requestCommandCatalog} />}
            onAbort={page.handleAbort}
            modelPicker={controls.modelPicker}
            toolbarExtras={
              <>
                {controls.thinkingControls}
                {beside.controls}
              </>
            }
            contextUsage={controls.contextUsage}
            voice={voice}
            secretAsked={secret?.kind}
            isCommand={page.catalog.isCommand}
            onSwitchToSuggestedModel={model.handleSelectModel}
            remoteMode={remoteMode}
            sentBefore={() => questionsOf(transcript.rows())}
          />
          {props.leaving && <Spinner />}
        </div>
      </div>
      {clearing.dialog}
    </FileDropArea>
  );
  return (
    <div className="chat-and-panels">
      {conversation}
      {beside.panels}
    </div>
  );
});

interface RunningTasksProps {
  transcript: Transcript;
  activity: ChatRunActivity;
  /** Absent while their engine surely lives. */
  endBackground?: (() => Promise<void>) | undefined;
}

function RunningTasks({ transcript, activity, endBackground }: RunningTasksProps) {
  const rows = useTranscript(transcript);
  const mayBeGone = endBackground !== undefined && unfinishedBatches(rows).length > 0;
  usePolling(async () => endBackground?.(), BACKGROUND_LOOK_MS, mayBeGone);
  const onActive = useCallback(
    (isActive: boolean) => {
      activity.awaitsHelpers = isActive;
    },
    [activity],
  );
  return <ActiveDelegationStrip messages={rows} onActive={onActive} />;
}

const questionsOf = (rows: readonly ChatMessage[]): string[] =>
  rows.flatMap((row) => (isBubbleMessage(row) && row.role === 'user' && captionOf(row)) || []);
