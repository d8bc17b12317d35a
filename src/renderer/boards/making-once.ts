/*
 * Returns a `make` function that remembers the last input sent and the ids known before it. A new
 * task with the same title and an unknown id is taken for the lost one. Use one instance per task,
 * since the memory is not cleared after success.
 */
import { isUnheard, type KanbanResult, type KanbanTask, type KanbanTaskInput } from '../../shared/engine/boards.ts';
import { t } from '../i18n/index.ts';
import { answerOf, type BoardState } from './board-state.ts';

/** Makes one task. Asked again after a lost answer, it first looks whether there is one, so that no second is made. */
export function makingOnce({ store, profile }: Pick<BoardState, 'store' | 'profile'>) {
  const api = window.ostrelAPI;
  let doubtful: { input: KanbanTaskInput; before: ReadonlySet<string> } | undefined;

  async function findDoubtful(): Promise<KanbanResult<KanbanTask>> {
    if (!doubtful) return { success: true };
    const { input, before } = doubtful;
    const listed = await answerOf(api.kanbanListTasks({ profile }));
    return { ...listed, data: listed.data?.find(({ id, title }) => title === input.title && !before.has(id)) };
  }

  return async function make(input: KanbanTaskInput): Promise<KanbanResult<KanbanTask>> {
    const made = await findDoubtful();
    // A failed look-up ends here, before anything is created. On the first call there is no doubt
    // yet, so it goes on.
    if (!made.success || (made.data && JSON.stringify(input) === JSON.stringify(doubtful?.input))) return made;
    // Something was changed since, and counts.
    const removed = made.data && (await answerOf(api.kanbanArchiveTask(made.data.id, profile)));
    if (removed?.success === false) return { ...removed, data: undefined };

    // Keeps the first `before`: the store may since have listed the lost task, and a newer set
    // would hide it.
    doubtful = { input, before: doubtful?.before ?? new Set(store.get().tasks?.map(({ id }) => id)) };
    const result = await answerOf(api.kanbanCreateTask(input, profile));
    if (!isUnheard(result)) return result;
    const found = await findDoubtful();
    return found.data ? found : { success: false, error: t('schedules.inDoubt') };
  };
}
