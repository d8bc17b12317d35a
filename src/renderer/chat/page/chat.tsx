import { memo, useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Boundary, classes } from '../../ui/index.ts';
import { ChatInput } from '../composer/index.ts';
import { formatsOf } from '../formats.ts';
import { type ChatScrollPosition, MessageList, ToolDisclosureProvider, useChatScroll } from '../transcript/index.ts';
import type { ChatUsage } from '../transport/index.ts';
import { Approval } from './approval.tsx';
import { ChatEmptyState } from './empty-state.tsx';
import { useModelControls } from './model-controls.tsx';
import { QueuedMessages } from './queued-messages.tsx';
import { type ChatPageProps, useChatPage } from './use-chat-page.ts';
import './page.css';

export interface ChatProps extends ChatPageProps {
  /** The tab is the chosen one. */
  active: boolean;
}

/** One chat tab. It stays mounted while its tab is hidden, so that a conversation goes on in the background. */
export const Chat = memo(function Chat(props: ChatProps) {
  const { tabs, runId, draftBinding, active, backgroundClosed, backendUpdateRunning } = props;
  const { t, locale } = useI18n();
  const { page, state, waiting, transport, readiness, model } = useChatPage(props);
  const controls = useModelControls(model, state.usage, props);
  const { transcript, composer } = page;
  const isEmpty = useSyncExternalStore(transcript.subscribe, () => transcript.rows().length === 0);

  const onLeave = useCallback(
    (position: ChatScrollPosition) => tabs.handleScrollPositionChange(runId, position),
    [tabs, runId],
  );
  const [restorePosition] = useState(() => tabs.scrollPositions.get(runId));
  const { container, content, followLatest } = useChatScroll({ restorePosition, onLeave });
  useLayoutEffect(() => {
    page.follow.latest = followLatest;
  }, [page, followLatest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another draft is another composer.
  useEffect(() => {
    tabs.handleInputReady(runId, composer.current);
    return () => tabs.handleInputReady(runId, null);
  }, [tabs, runId, composer, draftBinding, backgroundClosed]);

  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'n' || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      tabs.handleNewChat();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [active, tabs]);

  const { catchUp } = transport;
  useEffect(() => {
    if (active) void catchUp();
  }, [active, catchUp]);

  if (backgroundClosed) return null;
  return (
    <div className="chat">
      <section
        className={classes('transcript', isEmpty && 'blank')}
        ref={container}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the history scrolls by keyboard.
        tabIndex={0}
        aria-label={t('chat.historyRegion')}
      >
        <div className="turns" ref={content}>
          {isEmpty ? (
            <ChatEmptyState />
          ) : (
            <Boundary>
              <ToolDisclosureProvider key={`${runId}:${props.profile}`}>
                <MessageList
                  transcript={transcript}
                  firstTurn={restorePosition?.atBottom === false ? restorePosition.turn : undefined}
                  isLoading={state.loading}
                  toolProgress={state.progress?.text ?? null}
                  onAnswer={page.answerQuestion}
                />
              </ToolDisclosureProvider>
            </Boundary>
          )}
        </div>
      </section>
      <div className="below">
        {transport.approval && (
          <Approval text={transport.approval.text} onApprove={page.handleApprove} onDeny={page.handleDeny} />
        )}
        <QueuedMessages
          queue={waiting}
          blocked={waiting.stuck || transport.queueParked}
          resumeDisabled={state.loading || backendUpdateRunning || readiness.code === 'MODEL_OUTAGE'}
          onRemove={page.removeQueued}
          onResume={page.resumeBlockedQueue}
        />
        <ChatInput
          ref={composer}
          draftBinding={draftBinding}
          isLoading={state.loading}
          readiness={readiness}
          canSubmit={page.canSubmit}
          onSubmit={page.handleSubmitOrQueue}
          onAbort={page.handleAbort}
          modelPicker={controls.modelPicker}
          toolbarExtras={controls.thinkingControls}
          usage={usageText(state.usage, locale, t)}
        />
      </div>
    </div>
  );
});

/** How much of the model's context the conversation fills. */
function usageText(usage: ChatUsage | null, locale: string, t: ReturnType<typeof useI18n>['t']): string | undefined {
  if (!usage?.contextTokens) return undefined;
  const { short } = formatsOf(locale);
  const used = short.format(usage.contextTokens);
  return usage.contextWindowTokens
    ? t('chat.contextTokens', { used, total: short.format(usage.contextWindowTokens) })
    : t('chat.tokensUsed', { used });
}
