/*
 * Draws the rows of a transcript other than tool steps and thoughts: what a person said, what the
 * agent answered or asked, goal notes and engine notices. Each component takes its row as it is
 * and keeps no text of its own. Questions and answers share `Attachments`, which shows names and
 * icons but no pictures. `Clarify` alone sends something back, through the `onAnswer` it is given.
 */
import { memo } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, CopyButton, Icon } from '../../ui/index.ts';
import type {
  BubbleMessage,
  ChatAttachment,
  ClarifyMessage,
  GoalStatusMessage,
  ImageCountRecovery,
  NoticeMessage,
} from '../rows/index.ts';
import { useOneAtATime } from '../use-one-at-a-time.ts';
import { AgentMarkdown } from './markdown.tsx';
import { Time } from './time.tsx';

/** What a person said. */
export const Question = memo(function Question({ row }: { row: BubbleMessage }) {
  const { t } = useI18n();
  // Stored messages with pictures carry their words as a caption. An empty caption still wins over
  // the content, since `??` passes on only null and undefined.
  const text = row.historyImages?.caption ?? row.content;
  return (
    <div className="said">
      <Attachments of={row} />
      {text && <p>{text}</p>}
      {row.historyNoReply && <p className="note soft">{t('chat.historyNoReply')}</p>}
      <span className="after">
        <Time value={row.timestamp} />
        <CopyButton text={text} label={t('chat.copyMessage')} />
      </span>
    </div>
  );
});

/** A text of the agent's, and how it ended if that was not well. */
export const Answer = memo(function Answer({ row, active }: { row: BubbleMessage; active: boolean }) {
  const { t } = useI18n();
  // An engine may put its failure in the text as well as in the error. If the two are equal but
  // for white space at the ends, the text is dropped and the banner alone tells it: content "No
  // key\n" with error "No key" shows once. A missing error gives undefined, which equals no
  // string, so empty content is not taken for a repeat.
  const repeated = [row.error, row.imageCountGuidance].some((said) => said?.trim() === row.content.trim());
  // Only a whole repeat is removed; an answer that merely ends with the error keeps it.
  const text = repeated ? '' : row.content;
  return (
    <>
      {text && (
        <div className="prose" data-pending={(active && row.pending) || undefined}>
          <AgentMarkdown text={text} />
        </div>
      )}
      <Attachments of={row} />
      {row.error || row.imageCountRecovery ? (
        <div className="banner bad" role="alert">
          <Icon name="failed" />
          <div className="fill">
            {row.imageCountRecovery ? <ImageLimit recovery={row.imageCountRecovery} /> : row.error}
          </div>
        </div>
      ) : (
        row.interrupted && (
          <p className="note soft ended">
            <Icon name="stop" size={12} />
            {t(row.spoken ? 'chat.voicePlayback.interrupted' : 'chat.stopped')}
          </p>
        )
      )}
    </>
  );
});

function ImageLimit({ recovery }: { recovery: ImageCountRecovery }) {
  const { t } = useI18n();
  // `count` is null when the number of pictures in the request isn't known. The check is for null
  // itself, so that 0 would still be told as a number.
  const { limit, request_image_count: count } = recovery;
  return (
    <>
      <strong>{t('chat.imageLimit.title', { limit })}</strong>
      <p>{count === null ? t('chat.imageLimit.unknown') : t('chat.imageLimit.count', { count })}</p>
      <p className="soft">{t('chat.imageLimit.guidance', { limit })}</p>
    </>
  );
}

function Attachments({ of: { attachments } }: { of: { attachments?: readonly ChatAttachment[] } }) {
  // Both a missing and an empty list draw nothing, not even the wrapper. A kind that is neither a
  // picture nor a folder gets the file icon.
  return attachments?.length ? (
    <div className="files">
      {attachments.map(({ id, kind, name }) => (
        <span key={id} className="chip">
          <Icon name={kind === 'image' ? 'image' : kind === 'folder-ref' ? 'folder' : 'file'} />
          <span className="cut">{name}</span>
        </span>
      ))}
    </div>
  ) : null;
}

/** A question of the agent's. The next message answers it; so does a press on one of its choices. */
export const Clarify = memo(function Clarify({
  row,
  onAnswer,
}: {
  /**
   * Once resolved, the choices give way to the answer; a row resolved without one shows just its
   * question. Choices serve as keys too, so they have to differ from each other.
   */
  row: ClarifyMessage;
  onAnswer: (answer: string) => Promise<void>;
}) {
  const { t } = useI18n();
  // One `busy` for all choices: after a press on one, the others are disabled as well until the
  // answer is through.
  const [busy, answer] = useOneAtATime();
  return (
    <section className="card ask">
      {!row.resolved && (
        <span className="note">
          <span className="dot" />
          {t('chat.clarify.awaitingAnswer')}
        </span>
      )}
      <h3>{row.question || t('chat.clarify.defaultQuestion')}</h3>
      {row.resolved
        ? row.answer && <p className="soft">{row.answer}</p>
        : row.choices.length > 0 && (
            <div>
              {row.choices.map((choice) => (
                <Button key={choice} disabled={busy} onClick={() => answer(() => onAnswer(choice))}>
                  {choice}
                </Button>
              ))}
            </div>
          )}
    </section>
  );
});

export function GoalStatus({ row }: { row: GoalStatusMessage }) {
  const { t } = useI18n();
  // The reason is added only if there is one, so no dot is left hanging behind the status.
  return (
    <p className="note soft">
      {t(`chat.goalStatus.${row.status}`)}
      {row.reason && ` · ${row.reason}`}
    </p>
  );
}

/** A word of the engine's own, folded. */
export function Notice({ row }: { row: NoticeMessage }) {
  const { t } = useI18n();
  // Whatever is not a context compaction is titled as a process notification.
  const title = row.kind === 'context_compaction' ? 'chat.contextCompaction' : 'chat.processNotification';
  return (
    <details className="notice note soft">
      <summary>
        {t(title)}
        <Icon name="next" className="turn" />
      </summary>
      <pre>{row.content}</pre>
    </details>
  );
}
