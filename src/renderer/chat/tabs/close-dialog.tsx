/*
 * Asks the user to confirm a close for as long as the state holds a `closeReview`. `CloseDialog`
 * mounts the modal with it, and `Question` turns the review's counts into a title, details and
 * buttons. The answer goes back to `tabs`, as `cancelClose` or as `confirmClose` with the same
 * review; its second argument tells whether to stop the running work.
 */
import { useEffect, useId, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { AppModal, AppModalTitle, Button } from '../../ui/index.ts';
import { BATCH_WORDS, runLabel } from './labels.ts';
import type { ChatTabs } from './tabs.ts';
import type { CloseReview } from './types.ts';
import { useChatTabs } from './use-chat-tabs.ts';

/** Asks before a tab goes that has something to lose. */
export function CloseDialog({ tabs }: { tabs: ChatTabs }) {
  // The modal is always `open` while it is mounted, so dismissing it only calls `cancelClose`; it
  // goes when the review does.
  const { closeReview } = useChatTabs(tabs);
  const detailsId = useId();
  return (
    closeReview && (
      <AppModal open onOpenChange={tabs.cancelClose} role="alertdialog" className="ask closing" describedBy={detailsId}>
        <Question tabs={tabs} review={closeReview} detailsId={detailsId} />
      </AppModal>
    )
  );
}

function Question({ tabs, review, detailsId }: { tabs: ChatTabs; review: CloseReview; detailsId: string }) {
  const { t } = useI18n();
  const { runs, stopping } = useChatTabs(tabs);
  const { ids, batch, running, drafts, voice, queued } = review;
  const isRunning = running > 0;

  // Enter may leave work running, but never throws anything away by itself.
  const first = useRef<HTMLButtonElement>(null);
  // Once, when the question appears. If work ends or begins meanwhile, the ref moves to another
  // button, but the focus stays where it is.
  useEffect(() => first.current?.focus(), []);

  // Only the texts for a single tab use it; a batch is described by its counts alone.
  const run = runs.find(({ runId }) => runId === ids[0]);
  // Parts that don't apply are false and are skipped when drawn. A single tab with running 1,
  // drafts 1 and nothing else gets two paragraphs, and a third if its run `asks`.
  const details = batch
    ? [t('sessions.closeBatchSummary', { running, drafts, voice, queued }), t('sessions.closeBatchDetail')]
    : [
        isRunning && t('sessions.backgroundTabDetail'),
        isRunning && run?.asks !== undefined && t('sessions.askingTabDetail'),
        drafts > 0 && t('sessions.discardTabDetail', { title: runLabel(run, t) }),
        voice > 0 && t('sessions.discardVoiceTabDetail'),
        queued > 0 && t('sessions.discardQueuedTabDetail', { count: queued }),
      ];
  // A batch comes first, whatever is running. For a single tab, running work decides: it may go on
  // in the background, and a separate button offers to stop it. That button also stays while
  // `stopping`, even if the count of running ones has dropped to 0.
  const [title, confirm] = batch
    ? [t('sessions.batchCloseTabs'), t(BATCH_WORDS[batch])]
    : isRunning
      ? [t('sessions.closeRunningTab'), t('sessions.backgroundCloseTab')]
      : [t('sessions.closeTabConfirm'), t('sessions.discardAndCloseTab')];
  return (
    <>
      <header>
        <AppModalTitle>{title}</AppModalTitle>
      </header>
      <div className="body" id={detailsId} aria-live="polite">
        {details.map((detail) => detail && <p key={detail}>{detail}</p>)}
      </div>
      <footer>
        <Button ref={isRunning ? undefined : first} disabled={stopping} onClick={tabs.cancelClose}>
          {t('common.cancel')}
        </Button>
        {!batch && (isRunning || stopping) && (
          <Button busy={stopping} onClick={() => tabs.confirmClose(review, true)}>
            {t('sessions.stopAndCloseTab')}
          </Button>
        )}
        <Button
          ref={isRunning ? first : undefined}
          kind={isRunning ? 'primary' : 'danger'}
          disabled={stopping}
          onClick={() => tabs.confirmClose(review, false)}
        >
          {confirm}
        </Button>
      </footer>
    </>
  );
}
