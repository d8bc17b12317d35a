/*
 * Draws one message of the transcript in one of three shapes: a waiting line for a running slash
 * command, a person's words, or an agent's answer. The text is first put through `bubbleText`, and
 * what is drawn, copied and tested for emptiness is that result. For an answer, failure comes
 * first: it replaces the note of an interruption and the approval buttons. Approval and recovery
 * are offered only on the last message once nothing is loading.
 */
import { memo, useMemo, useState } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Button, CopyButton, Icon, Spinner, signsOf } from '../../../ui/index.ts';
import { AttachmentChips } from '../../attachments/index.ts';
import type { BubbleMessage } from '../../rows/index.ts';
import { useOneAtATime } from '../../use-one-at-a-time.ts';
import type { RowActions } from '../actions.ts';
import { copiedAnswer } from '../markdown/copied-answer.ts';
import { AgentMarkdown } from '../markdown/markdown.tsx';
import { PlainText } from '../markdown/plain-text.tsx';
import { asksForApproval, bubbleText } from './bubble-text.ts';
import { ErrorBox } from './error-box.tsx';
import { Time } from './time.tsx';

interface MessageRowProps {
  msg: BubbleMessage;
  isLast: boolean;
  isLoading: boolean;
  /** The running turn goes on here. */
  grows?: boolean;
  /**
   * While true, the approval buttons stay away, so that a pending request and a reply's question
   * are not both answerable at once.
   */
  requestWaits: boolean;
  actions: RowActions;
}

/** What a person or the agent said, and how it ended if that was not well. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { msg, isLast, isLoading, requestWaits, actions } = props;
  const { t } = useI18n();
  // Worked out anew only for another message object. A message changed in place would keep its old
  // text, and `memo` would not draw the row again either.
  const text = useMemo(() => bubbleText(msg), [msg]);
  // Text of nothing but white space counts as none: no bubble and no copy button.
  const hasText = /\S/.test(text);
  // A person's words are copied as they stand, an answer by way of `copiedAnswer`.
  const copied = msg.role === 'user' ? undefined : copiedAnswer;
  const copy = hasText && !isLoading && <CopyButton text={text} as={copied} label={t('chat.copyMessage')} />;

  // Comes before the test of the role, so a loader looks the same whoever it belongs to. The hooks
  // stand above this return because they must run on every render.
  if (msg.isSlashLoader) {
    return (
      <p className="waiting note soft">
        <Spinner label={t('reading.runningCommand')} />
        {text}
      </p>
    );
  }
  if (msg.role === 'user') {
    return (
      <div className="said">
        <Attachments msg={msg} />
        {hasText && (
          <p className={signsOf(text)}>
            <PlainText text={text} />
          </p>
        )}
        {msg.historyNoReply && <Remark>{t('chat.historyNoReply')}</Remark>}
        <span className="after">
          <Time value={msg.timestamp} spoken={msg.spoken} />
          {copy}
        </span>
      </div>
    );
  }

  const isOpenEnd = isLast && !isLoading;
  // The list says where the turn goes on, the message whether it is unfinished; a finished text in
  // a running turn must not be treated as growing.
  const grows = props.grows && msg.pending;
  const hasFailed = Boolean(msg.error || msg.imageCountRecovery);
  return (
    <>
      <Attachments msg={msg} />
      {hasText && (
        <div className="prose" data-pending={grows || undefined}>
          <AgentMarkdown scope={msg.id} grows={grows}>
            {text}
          </AgentMarkdown>
        </div>
      )}
      {hasFailed && <ErrorBox msg={msg} actions={actions} offersRecovery={isOpenEnd} />}
      {msg.interrupted && !hasFailed && (
        <p className="note soft ended" role="status">
          <Icon name="stop" size={12} />
          {t(msg.spoken ? 'chat.voicePlayback.interrupted' : 'chat.stopped')}
        </p>
      )}
      {isOpenEnd && !hasFailed && !requestWaits && asksForApproval(msg.content) && <ApprovalBar actions={actions} />}
      {!(isLast && isLoading) && (
        <div className="after">
          {copy}
          <Time value={msg.timestamp} />
        </div>
      )}
    </>
  );
});

function Remark({ children }: { children: string }) {
  return (
    <div className="note soft" role="status">
      {children}
    </div>
  );
}

/** Of a stored message, pictures that are gone or can't be drawn are told of in one line. */
function Attachments({ msg }: { msg: BubbleMessage }) {
  const { historyImages, historyFiles } = msg;
  const attachments = [...(msg.attachments ?? []), ...(historyFiles?.files ?? [])];
  const { t } = useI18n();
  // Ids of pictures that could not be drawn. The update builds on the latest list, so two failures
  // in quick succession are both kept.
  const [failed, setFailed] = useState<readonly string[]>([]);
  if (!historyImages) return <AttachmentChips attachments={attachments} />;
  const shown = attachments.filter(({ id }) => !failed.includes(id));
  // Only pictures with image data count as shown. With a stored count of 3 and two such pictures,
  // one of which fails, 1 is left and the remark appears, once for all that are lacking.
  const pictures = shown.filter((one) => one.kind === 'image' && one.dataUrl.startsWith('data:image/'));
  return (
    <>
      <AttachmentChips attachments={shown} onImageError={(id) => setFailed((known) => [...known, id])} />
      {historyImages.count > pictures.length && <Remark>{t('chat.media.historyImageUnavailable')}</Remark>}
    </>
  );
}

function ApprovalBar({ actions }: { actions: RowActions }) {
  const { t } = useI18n();
  // One `busy` serves both buttons, so approving also greys out denying. They are marked with
  // `aria-disabled`, which leaves the focus on the button that was pressed.
  const [busy, answer] = useOneAtATime();
  return (
    <div className="tools">
      <Button aria-disabled={busy || undefined} onClick={() => answer(actions.onApprove)}>
        {t('chat.approve')}
      </Button>
      <Button aria-disabled={busy || undefined} onClick={() => answer(actions.onDeny)}>
        {t('chat.deny')}
      </Button>
    </div>
  );
}
