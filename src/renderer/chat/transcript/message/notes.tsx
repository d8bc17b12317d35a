/*
 * Draws the small side notes of the transcript: how a goal stands, and messages of the engine. A
 * goal's note is always in full view, while an engine's message goes through `Folded`, which shows
 * a title and keeps the rest behind a button.
 */
import { type ReactNode, useState } from 'react';
import { useI18n } from '../../../i18n/index.ts';
import { Icon } from '../../../ui/index.ts';
import type { GoalStatusMessage, NoticeMessage } from '../../rows/index.ts';
import { PlainText } from '../markdown/plain-text.tsx';

export function GoalStatus({ msg }: { msg: GoalStatusMessage }) {
  const { t } = useI18n();
  // The status is part of the text's key, so a new status needs its own text below
  // `chat.goalStatus`.
  const status = t(`chat.goalStatus.${msg.status}`);
  return (
    <p className="note soft goal" role="note" aria-label={status}>
      {status}
      {msg.reason && ` · ${msg.reason}`}
    </p>
  );
}

/** A word of the engine's own. */
export function HistoryNoticeRow({ msg }: { msg: NoticeMessage }) {
  const { t } = useI18n();
  return (
    <Folded title={t(msg.kind === 'context_compaction' ? 'chat.contextCompaction' : 'chat.processNotification')}>
      <pre>
        <PlainText text={msg.content} />
      </pre>
    </Folded>
  );
}

/** One small line with more behind it, which is drawn only when it is asked for. */
export function Folded({ title, children }: { title: string; children: ReactNode }) {
  // Starts closed at each mount and is held only here, so a row that is unmounted and drawn again
  // is folded once more.
  const [open, setOpen] = useState(false);
  return (
    <div className="notice note soft" role="note" aria-label={title}>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        {title}
        <Icon name="next" className="turn" />
      </button>
      {open && children}
    </div>
  );
}
