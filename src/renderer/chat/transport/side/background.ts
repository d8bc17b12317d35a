import type { HistoryItem } from '../../../../shared/history/items.ts';
import { t } from '../../../i18n/index.ts';
import { assertModelHealthAvailable, isModelOutage, MODEL_OUTAGE_NOT_SUBMITTED } from '../../failures/index.ts';
import { asideRow, type ChatMessage, insertAt, isAside, isBubbleMessage, withoutNoReply } from '../../rows/index.ts';
import type { Connection } from '../connection.ts';
import { used } from '../conversation.ts';
import { readNewestItems } from '../history.ts';
import { type Payload, trimmedText } from '../payloads/text.ts';
import { selectedRoute } from '../route/selection.ts';
import { releaseMissing } from '../session/runtime.ts';
import { unsentText } from '../submit/failure.ts';
import { profileParam, type Tab } from '../tab.ts';
import type { BackgroundOutcome } from '../types.ts';
import { sideSession } from './session.ts';

interface Task {
  /** Stored id of the conversation that asked. */
  parentId: string;
  question: string;
  /** The server process that works on it. */
  server: string;
  /** Ends the tab's waiting for it. */
  done(): void;
}

export type BackgroundTasks = ReturnType<typeof createBackgroundTasks>;

/** Side questions: the engine answers each in a conversation of its own, and the answer is kept with this one. */
export function createBackgroundTasks(tab: Tab) {
  const pending = new Map<string, Task>();
  /** Answered, or given up: nothing more that is said of them counts. */
  const settled = new Set<string>();
  const dispatching = new Set<Promise<unknown>>();

  async function dispatch(connection: Connection, question: string, done: () => void): Promise<string> {
    const { client, sessionId } = await sideSession(tab, connection);
    const { profile } = tab.options;
    const parentId = tab.conversation.storedId;
    if (parentId === null) throw new Error('background task needs a durable parent session');
    const { pin, routeKind } = tab.session;
    await assertModelHealthAvailable(profile, pin ?? selectedRoute(tab.options), routeKind);
    await tab.options.onBeforeWorkSubmit?.();

    const reply = await client.request('prompt.background', {
      session_id: sessionId,
      text: question,
      ...profileParam(tab),
    });
    tab.setConversation(used(tab.conversation));
    const taskId = trimmedText(reply, 'task_id');
    if (taskId === '') throw new Error('background task did not return a durable session');
    const { recordSessionBackgroundTask, deleteSession } = window.ostrelAPI;
    if (!(await recordSessionBackgroundTask(parentId, taskId, question, profile).catch(() => false))) {
      settled.add(taskId);
      // Nobody's task would stand in the history as a conversation of its own; if it stays, that is all the harm.
      deleteSession(taskId, profile).catch(() => {});
      throw new Error(t('turns.sideQuestionNotKept'));
    }
    pending.set(taskId, { parentId, question, server: connection.server, done });
    return taskId;
  }

  /** Stores the answer and shows it. One that can't be stored is shown all the same. */
  async function settle(taskId: string, answer: string): Promise<void> {
    if (settled.has(taskId)) return;
    settled.add(taskId);
    const { identity } = tab;
    const task = pending.get(taskId);
    const belongsHere = await storeAnswer(tab, taskId, answer, task).catch((error) => {
      console.warn('Failed to persist background answer:', error);
      return true;
    });
    if (belongsHere && identity === tab.identity) {
      show(tab, taskId, { content: `[bg ${taskId}] ${answer}` }, task?.question);
    }
    pending.delete(taskId);
    task?.done();
  }

  return {
    hasPending: (): boolean => pending.size > 0,

    async run(connection: Connection, question: string): Promise<BackgroundOutcome> {
      const done = tab.beginAside();
      const dispatched = dispatch(connection, question, done);
      dispatching.add(dispatched);
      try {
        return { taskId: await dispatched };
      } catch (error) {
        done();
        releaseMissing(tab, error);
        return isModelOutage(error)
          ? MODEL_OUTAGE_NOT_SUBMITTED
          : { error: unsentText(error, tab.options.isOfOtherEngine?.()) };
      } finally {
        dispatching.delete(dispatched);
      }
    },

    /** "background.complete". It may overtake the reply that names its task. */
    async complete(payload: Payload): Promise<void> {
      const { identity } = tab;
      const taskId = trimmedText(payload, 'task_id');
      const answer = trimmedText(payload, 'text') || t('turns.commands.noAnswer');
      if (taskId === '') return show(tab, crypto.randomUUID(), { content: `[bg] ${answer}` });
      await Promise.allSettled(dispatching);
      if (identity === tab.identity) await settle(taskId, answer);
    },

    /** After a lost connection: an answer that nobody heard is in the task's own conversation, or will never come. */
    async recover(server: string | null): Promise<void> {
      for (const [taskId, task] of [...pending]) {
        const answer = await storedAnswer(taskId, tab.options.profile);
        if (!pending.has(taskId) || settled.has(taskId)) continue;
        if (answer) await settle(taskId, answer);
        else if (task.server !== server) {
          pending.delete(taskId);
          show(tab, `lost-${taskId}`, { content: '', error: t('turns.sideQuestionLost') }, task.question);
          task.done();
        }
      }
    },

    /** Fetches what an engine elsewhere has answered since Quorvel was closed. */
    async fetchLeft(): Promise<void> {
      const { identity, options } = tab;
      for (const row of options.transcript.rows()) {
        const taskId = isBubbleMessage(row) ? row.sideTask : undefined;
        const answer = taskId && (await storedAnswer(taskId, options.profile));
        if (identity !== tab.identity) return;
        if (answer) await settle(taskId, answer);
      }
    },

    /** The tasks belong to another user or engine now. */
    forget(): void {
      for (const task of pending.values()) task.done();
      pending.clear();
    },
  };
}

/** Whether the answer belongs into this chat. A task that this tab didn't ask is known by its record. */
async function storeAnswer(tab: Tab, taskId: string, answer: string, own: Task | undefined): Promise<boolean> {
  const { profile } = tab.options;
  const { getSessionBackgroundTaskState, recordSessionBackgroundExchange } = window.ostrelAPI;
  const state = await getSessionBackgroundTaskState(taskId, profile);
  if (!own && (state.completed || !state.owned)) return !state.completed;
  const parentId = own?.parentId ?? state.parentSessionId;
  const question = own?.question ?? state.question;
  if (!parentId || !question) return false;

  const afterMessageId = state.parentDeleted ? 0 : lastMessageId(await readNewestItems(parentId, profile));
  if (!(await recordSessionBackgroundExchange(parentId, { taskId, question, answer, afterMessageId }, profile))) {
    throw new Error('background exchange persistence unavailable');
  }
  const { parentDeleted } = await getSessionBackgroundTaskState(taskId, profile);
  return !parentDeleted && (own !== undefined || parentId === tab.conversation.storedId);
}

async function storedAnswer(taskId: string, profile: string | undefined): Promise<string> {
  const last = (await readNewestItems(taskId, profile)).at(-1);
  return last?.kind === 'assistant' ? last.content.trim() : '';
}

const lastMessageId = (items: readonly HistoryItem[]): number => items.findLast(({ id }) => id > 0)?.id ?? 0;

/** Below its question, as it will stand in the history; below all else once the conversation has gone on, so that it is seen. */
function show(tab: Tab, name: string, said: { content: string; error?: string }, question?: string): void {
  const { transcript, activeTurnRef } = tab.options;
  const during = tab.turns.executing?.turn ?? activeTurnRef.current;
  const row = { ...asideRow({ id: `bg-${name}`, role: 'agent', content: '' }, during), ...said };
  const isQuestion = (it: ChatMessage) =>
    isBubbleMessage(it) && isAside(it) && (it.sideTask === name || it.content === `💭 ${question}`);
  transcript.update((rows) => {
    const at = rows.findLastIndex(isQuestion);
    const asked = rows[at];
    if (!asked || !isBubbleMessage(asked)) return [...rows, row];
    const known = rows.with(at, withoutNoReply(asked));
    return rows.slice(at).every(isAside) ? insertAt(known, at + 1, [{ ...row, aside: asked.aside }]) : [...known, row];
  });
}
