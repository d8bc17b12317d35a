/*
 * Turns a wanted column into an action on a task and sends it over the desktop bridge. handleMove
 * finds the action from the task's status and the column, asks for a confirmation or a reason
 * where one is due, and leaves the request to perform. The entries of offeredFor run the same
 * handleMove, so a move asks the same questions whichever way it was started. The caller has to
 * render `dialogs`, or a move that asks first could never go on.
 */
import { useRef, useState } from 'react';
import type { KanbanTask } from '../../shared/engine/boards.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, FormDialog, Input, useConfirm } from '../ui/index.ts';
import type { BoardState } from './board-state.ts';
import { dragAction, type MoveAction, targetsOf } from './moves.ts';

/**
 * Promote and schedule have no words of their own here: labelOf then names the target column
 * instead.
 */
const LABELS: Partial<Record<MoveAction, string>> = {
  complete: 'kanban.cardMarkDone',
  archive: 'kanban.cardArchive',
  block: 'kanban.cardBlock',
  unblock: 'kanban.cardUnblock',
  reclaim: 'kanban.cardReclaim',
};
const FAILURES: Partial<Record<MoveAction, string>> = { archive: 'kanban.errArchive', reclaim: 'kanban.errReclaim' };

export type TaskActions = ReturnType<typeof useTaskActions>;

/** All that can be done with a task, with the questions that come first. The caller draws `dialogs`. */
export function useTaskActions({ act, say, follow, profile, store, showDetail }: BoardState) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [confirm, question] = useConfirm();
  const [blocking, setBlocking] = useState<{ task: KanbanTask; reason: string }>();
  /** Why a task is to be blocked that couldn't be: it is asked for again with these words. */
  const refused = useRef<typeof blocking>(undefined);

  async function perform(action: MoveAction, { id }: KanbanTask, reason?: string) {
    // These are closures, so building the table sends nothing; only the one picked by `action` is
    // handed to `act`.
    const request = {
      complete: () => api.kanbanCompleteTask(id, undefined, profile),
      archive: () => api.kanbanArchiveTask(id, profile),
      block: () => api.kanbanBlockTask(id, reason, profile),
      unblock: () => api.kanbanUnblockTask(id, profile),
      reclaim: () => api.kanbanReclaimTask(id, 'reclaimed from desktop', profile),
      promote: () => api.kanbanPromoteTask(id, profile),
      schedule: () => api.kanbanScheduleTask(id, undefined, profile),
    }[action];
    follow(id);
    const { success } = await act(id, request, FAILURES[action] ?? 'kanban.errMoveTask');
    // The store is read after the request has ended, so a detail view that has moved on to another
    // task by then is left alone.
    if (success && action === 'archive' && store.get().detailTaskId === id) showDetail();
    return success;
  }

  async function block({ task, reason }: NonNullable<typeof blocking>) {
    // The dialog goes before the request is sent, and a refusal doesn't bring it back; the words
    // wait in `refused`.
    setBlocking(undefined);
    // A reason of blanks is sent as undefined, but is kept as typed if the request fails. Only the
    // last attempt is remembered, and a success clears it.
    refused.current = (await perform('block', task, reason.trim() || undefined)) ? undefined : { task, reason };
  }

  async function handleMove(task: KanbanTask, to: string) {
    const action = dragAction(task.status, to);
    if (!action)
      return say(t('kanban.moveNotAllowed', { from: t(`kanban.status.${task.status}`), to: t(`kanban.status.${to}`) }));
    if (action === 'block') {
      // Words kept from one task must not turn up in the question about another, hence the
      // comparison of ids.
      const { current } = refused;
      return setBlocking({ task, reason: current?.task.id === task.id ? current.reason : '' });
    }
    if (action === 'complete' || action === 'archive') {
      const label = labelOf(task, to);
      const text = t(action === 'complete' ? 'kanban.confirmMarkDone' : 'kanban.confirmArchive', { title: task.title });
      if (!(await confirm({ title: label, text, confirmLabel: label }))) return;
    }
    // Complete and archive get here only after a yes; unblock, reclaim, promote and schedule come
    // straight through.
    await perform(action, task);
  }

  function labelOf(task: KanbanTask, to: string): string {
    const action = dragAction(task.status, to);
    return t((action && LABELS[action]) ?? 'kanban.moveTo', { column: t(`kanban.status.${to}`) });
  }

  function offeredFor(task: KanbanTask): { label: string; run(): void }[] {
    const moves = targetsOf(task.status).map((to) => ({ label: labelOf(task, to), run: () => handleMove(task, to) }));
    // Specifying is no move to a column, so it goes past dragAction and perform, and leads the
    // list for tasks in triage only.
    const specify = () => act(task.id, () => api.kanbanSpecifyTask(task.id, profile), 'kanban.errSpecify');
    return task.status === 'triage' ? [{ label: t('kanban.cardSpecify'), run: specify }, ...moves] : moves;
  }

  const dialogs = (
    <>
      {question}
      {blocking && (
        <FormDialog
          open
          title={blocking.task.title}
          submitLabel={t('kanban.cardBlock')}
          onClose={() => setBlocking(undefined)}
          onSubmit={() => void block(blocking)}
        >
          <Field label={t('kanban.blockReasonPrompt')}>
            <Input
              value={blocking.reason}
              onChange={(event) => setBlocking({ ...blocking, reason: event.target.value })}
            />
          </Field>
        </FormDialog>
      )}
    </>
  );
  return { handleMove, offeredFor, dialogs };
}
