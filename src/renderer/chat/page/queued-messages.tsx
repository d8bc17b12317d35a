/*
 * Draws what still waits for its turn as one list: first the queued entries, each with a button to
 * take it back, then the offered ones, which only show a spinner. It keeps no state of its own,
 * and hands clicks to its owner through the two callbacks.
 */
import { useI18n } from '../../i18n/index.ts';
import { Button, ChangeGuard, Icon, IconButton, Spinner } from '../../ui/index.ts';
import { type QueueView, queuedText } from '../requests/index.ts';

interface QueuedMessagesProps {
  queue: QueueView;
  /** It won't go on by itself. */
  blocked: boolean;
  resumeDisabled: boolean;
  /**
   * The index is a place in `queue.entries`; offered messages have no button and are never counted
   * in it.
   */
  onRemove: (index: number) => void;
  onResume: () => void;
}

/** The messages that wait for their turn, in order. */
export function QueuedMessages({ queue, blocked, resumeDisabled, onRemove, onResume }: QueuedMessagesProps) {
  const { t } = useI18n();
  // Both lists count: with no entries and one offered message the sum is 1, and the section stays.
  if (queue.entries.length + queue.offered.length === 0) return null;
  return (
    <section className="queued" aria-label={t('chat.queuedStatus')}>
      <ol>
        {queue.entries.map((entry, index) => {
          // An entry without text, such as one with only two attachments, is shown by the count of
          // these instead.
          const text = queuedText(entry);
          return (
            <li key={entry.requestId} className="row still">
              <Icon name="clock" />
              <span className="fill cut" data-tip={text}>
                {text || t('chat.queuedAttachment', { count: entry.attachments.length })}
              </span>
              {/* The message above comes to the place of one that was removed. */}
              <ChangeGuard of={queue.entries.length}>
                <IconButton icon="close" label={t('chat.queuedCancel')} onClick={() => onRemove(index)} />
              </ChangeGuard>
            </li>
          );
        })}
        {queue.offered.map(({ requestId, text }) => (
          <li key={requestId} className="row still">
            <Spinner />
            <span className="fill cut" data-tip={text}>
              {text}
            </span>
          </li>
        ))}
      </ol>
      {blocked && queue.entries.length > 0 && (
        <div className="row still">
          <Button size="small" disabled={resumeDisabled} onClick={onResume}>
            {t('chat.catalog.resumeQueue')}
          </Button>
          <span className="soft">{t('chat.queuedWaits')}</span>
        </div>
      )}
    </section>
  );
}
