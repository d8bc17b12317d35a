/*
 * Shows the opened task beside the columns, with its texts, actions, comments and events. The task
 * comes from the board's list and `detail` is read separately, so the panel is drawn before its
 * comments are there. Changes go through `board.act` under the task's id, which is how the page
 * knows that this task is busy. Focus moves into the panel on opening and back to the card on
 * closing.
 */
import { Fragment, type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { isUnheard, type KanbanResult, type KanbanTask, type KanbanTaskDetail } from '../../shared/engine/boards.ts';
import { AgentMarkdown, taskFailure } from '../chat/index.ts';
import { useI18n } from '../i18n/index.ts';
import { formatMoment } from '../moment.ts';
import { Badge, Button, Field, Form, IconButton, Input, Skeleton, useLostFocus, useUnsaved } from '../ui/index.ts';
import { onWindowEvent } from '../window-events.ts';
import { withoutSent } from '../without-sent.ts';
import { AssigneeField } from './assignee-field.tsx';
import { answerOf, type BoardState } from './board-state.ts';
import { STATUS_TONE } from './moves.ts';
import type { TaskActions } from './use-task-actions.tsx';

interface TaskDetailProps {
  task: KanbanTask;
  /**
   * Undefined draws a skeleton in place of the comments; null draws neither.
   */
  detail?: KanbanTaskDetail | null;
  board: BoardState;
  /** Absent on a board that is only read. */
  actions?: TaskActions;
  busy: boolean;
  /** What the engine said to the last action; the panel covers its place on the page. */
  refusal?: ReactNode;
  /** Names engine and agent, for the comment that is being written: it is there again whenever the panel opens. */
  place: string;
}

/**
 * Finds the card's button, which can take the focus. The id is escaped since a quote in it would
 * break the selector. Gives null for a card that isn't drawn.
 */
export const cardOf = (id: string) => document.querySelector<HTMLElement>(`[data-task="${CSS.escape(id)}"]`);

export function TaskDetail(props: TaskDetailProps) {
  const { task, detail, board, actions, busy, refusal, place } = props;
  const [unsaved, setComment] = useUnsaved(place, `comment ${task.id}`);
  const comment = unsaved?.text ?? '';
  const { t, locale } = useI18n();
  const api = window.ostrelAPI;
  const panel = useRef<HTMLElement>(null);
  const when = (seconds: number) => formatMoment(seconds * 1000, locale);
  useEffect(() => {
    // The panel has a `tabIndex` of -1, so it can be focused from here but isn't a stop for the
    // Tab key.
    panel.current?.focus();
    cardOf(task.id)?.scrollIntoView({ block: 'nearest', inline: 'nearest' }); // the panel takes its room from the columns
  }, [task.id]);
  useLostFocus(() => panel.current, busy); // A button that has done its work is barred meanwhile, and may go.

  function close() {
    board.showDetail();
    // The focused element goes away with the panel, so without this keyboard users would lose
    // their place on the board.
    cardOf(task.id)?.focus();
  }

  // Heard on the whole board, also from its cards. A menu closes first.
  const onKeyDown = useEffectEvent(({ key, isComposing, defaultPrevented, target }: KeyboardEvent) => {
    // While text is being composed Escape belongs to the input method, and a prevented event has
    // already served something else.
    const isMeant = key === 'Escape' && !isComposing && !defaultPrevented;
    // Keys pressed in something drawn outside the page, such as a dialog attached to the body,
    // don't count.
    const isHere = target instanceof Element && target.matches('body, .board-page *');
    // The page can be mounted without being visible, and must not react to keys then.
    if (isMeant && isHere && panel.current?.checkVisibility()) close();
  });
  // Registered once per mount; the effect event still sees the current task and props. The
  // returned value serves as the cleanup.
  useEffect(() => onWindowEvent('keydown', (event) => onKeyDown(event)), []);

  /** Sent again after a lost answer, it would stand there twice. */
  async function postComment(): Promise<KanbanResult> {
    const body = comment.trim();
    // Counts the comments with this very text. Without an argument it takes those known when
    // sending began; with no detail the count is 0.
    const count = (now = detail) => now?.comments.filter((it) => it.body === body).length ?? 0;
    const result = await api.kanbanCommentTask(task.id, body, board.profile);
    // A heard answer, success or refusal, is final. Only a lost one needs the look at what is
    // stored.
    if (!isUnheard(result)) return result;
    const { data } = await answerOf(api.kanbanGetTask(task.id, board.profile));
    // One such comment before and two now means it was stored; one and one means it wasn't, and
    // the first failure is reported. If the second reading fails too, `data` is undefined, the
    // default steps in, both counts are equal and the failure stands.
    return count(data) > count() ? { success: true } : result;
  }

  async function sendComment() {
    if (!comment.trim()) return;
    const { success } = await board.act(task.id, postComment, 'common.errorMessage');
    // Works on the text as it is now, since more may have been typed while the comment was on its
    // way. After a failure the text stays in the field.
    if (success) setComment((now) => now && { text: withoutSent(now.text, comment) });
  }

  // Empty content yields no section, so no heading is left without anything below it.
  const part = (title: string, content: ReactNode) =>
    content && (
      <section>
        <h3>{title}</h3>
        <div className="soft">{content}</div>
      </section>
    );
  // An empty text is passed through as it is, for `part` to leave out. The scope joins name and
  // task id, which keeps the texts of one panel apart.
  const written = (name: string, text: string | null | undefined) =>
    text && (
      <div className="prose">
        <AgentMarkdown scope={`${name} ${task.id}`}>{text}</AgentMarkdown>
      </div>
    );
  const comments = detail?.comments.map((it, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: comments are only added, at the end.
    <Fragment key={at}>
      <p>
        {it.author || t('kanban.commentAnon')} · {when(it.created_at)}
      </p>
      {written(`comment ${at}`, it.body)}
    </Fragment>
  ));
  // An event's kind is looked up among the status names; one without a translation is shown as it
  // came.
  const events = detail?.events.map(({ kind, reason, created_at }) =>
    [when(created_at), t(`kanban.status.${kind}`, { defaultValue: kind }), reason && taskFailure(reason)]
      .filter(Boolean)
      .join(' · '),
  );

  return (
    <aside
      ref={panel}
      tabIndex={-1}
      className="board-detail"
      aria-label={task.title || t('kanban.detailFallbackTitle')}
    >
      <header className="ends">
        <h2 className="fill">
          <bdi>{task.title}</bdi>
        </h2>
        <IconButton icon="close" label={t('common.close')} onClick={close} />
      </header>
      <div className="ends">
        <Badge tone={STATUS_TONE[task.status]}>{t(`kanban.status.${task.status}`)}</Badge>
        <span className="note soft">
          {[task.assignee, task.created_at && when(task.created_at)].filter(Boolean).join(' · ')}
        </span>
      </div>
      {refusal}
      <div className="ends">
        {actions?.offeredFor(task).map(({ label, run }) => (
          <Button key={label} size="small" disabled={busy} onClick={run}>
            {label}
          </Button>
        ))}
      </div>
      {part(t('kanban.detailBody'), written('body', task.body))}
      {part(t('kanban.detailSummary'), written('summary', detail?.latest_summary))}
      {part(t('kanban.detailResult'), written('result', task.result))}
      {actions && (
        <>
          <AssigneeField
            value={task.assignee ?? ''}
            disabled={task.status === 'running'}
            onChange={(assignee) =>
              board.act(task.id, () => api.kanbanAssignTask(task.id, assignee, board.profile), 'common.errorMessage')
            }
          />
          {detail === undefined && <Skeleton rows={2} />}
          {!!comments?.length && part(t('kanban.detailComments', { count: comments.length }), comments)}
          <Form onSubmit={sendComment}>
            <Field label={t('kanban.addComment')}>
              <Input
                value={comment}
                enterKeyHint="send"
                onChange={({ target }) => setComment({ text: target.value })}
              />
            </Field>
          </Form>
          {part(t('kanban.detailEvents', { count: events?.length ?? 0 }), events?.toReversed().join('\n'))}
        </>
      )}
    </aside>
  );
}
