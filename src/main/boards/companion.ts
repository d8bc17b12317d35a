import type { CompanionTasks, KanbanTask } from '../../shared/engine/boards.ts';
import { fieldsOf, listOf, textOf } from '../../shared/record.ts';

const KAVRIN_TASKS_PATHS = ['openclaw', 'clawdbot', 'moltbot'].map(
  (home) => `~/.${home}/kavrin/task-manager/tasks.json`,
);
const KAVRIN_STATUS_MAP = new Map<unknown, string>([
  ['in_progress', 'running'],
  ['blocked', 'blocked'],
  ['review', 'ready'],
  ['done', 'done'],
]);

const text = (value: unknown) => textOf(value).trim() || null;
const seconds = (value: unknown) => Math.floor(Date.parse(text(value) ?? '') / 1000) || null;

function mapKavrinTaskToKanbanTask(task: Record<string, unknown>): KanbanTask {
  const status = KAVRIN_STATUS_MAP.get(task.status) ?? 'todo';
  return {
    id: String(task.id),
    title: String(task.title),
    body: text(task.description),
    assignee: text(task.assignedAgentId),
    status,
    priority: 0,
    tenant: null,
    workspace_kind: 'scratch',
    workspace_path: null,
    created_by: text(task.source),
    created_at: seconds(task.createdAt),
    started_at: null,
    completed_at: status === 'done' ? seconds(task.updatedAt) : null,
    result: null,
    skills: [],
    max_retries: null,
  };
}

/** The office companion's tasks, from the first of its files that holds anything. Never rejects. */
export async function listKavrinHqTasks(
  readFile: (path: string) => Promise<string | undefined>,
): Promise<CompanionTasks> {
  try {
    for (const path of KAVRIN_TASKS_PATHS) {
      const content = await readFile(path);
      if (!content?.trim()) continue;
      const { tasks } = fieldsOf(JSON.parse(content));
      const shown = listOf(tasks)
        .map(fieldsOf)
        .filter(({ id, title, isArchived }) => typeof id === 'string' && typeof title === 'string' && !isArchived);
      return { success: true, data: shown.map(mapKavrinTaskToKanbanTask), source: path };
    }
    return { success: true, data: [] };
  } catch (error) {
    const about = error instanceof SyntaxError ? 'Failed to parse Kavrin tasks.json: ' : '';
    return { success: false, error: about + (error as Error).message };
  }
}
