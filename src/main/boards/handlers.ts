import type { boardChannels } from '../../bridge/channels/boards.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import type { KanbanTask } from '../../shared/engine/boards.ts';
import { fieldsOf, listOf } from '../../shared/record.ts';
import { listProfileNames, runEngineCommand } from '../engine-files/index.ts';
import { sshHost, sshReadFile, sshRunEngine } from '../remote/index.ts';
import { listKavrinHqTasks } from './companion.ts';
import { kanbanOn, type RunKanban, unsupportedInRemote } from './run.ts';
import { workerEnvironment } from './workers.ts';

/** The model is asked for this one. */
const SPECIFY_LIMIT_MS = 120_000;
const HQ_NEEDS_SSH =
  'Kavrin HQ board is only available in SSH tunnel mode. Switch the connection mode in Settings to view it.';

/** Texts stand behind "=" or "--", so that none is read as an option. */
function options(values: Record<string, string | number | boolean | undefined>): string[] {
  return Object.entries(values).flatMap(([name, value]) =>
    value ? `--${name}${value === true ? '' : `=${value}`}` : [],
  );
}

function handlersOn(runKanban: RunKanban) {
  const read = <Data>(words: string[], profile?: string) => runKanban<Data>(words, { profile, parseJson: true });
  const withText = (verb: string) => (id: string, text?: string, profile?: string) =>
    runKanban([verb, '--', id, ...(text ? [text] : [])], { profile });
  const plain = (verb: string, timeoutMs?: number) => (id: string, profile?: string) =>
    runKanban([verb, '--', id], { profile, timeoutMs });

  return {
    'kanban-list-boards': (all, profile) => read(['boards', 'list', '--json', ...options({ all })], profile),
    'kanban-current-board': (profile) => read(['boards', 'current', '--json'], profile),
    'kanban-switch-board': (slug, profile) => runKanban(['boards', 'switch', '--', slug], { profile }),
    'kanban-create-board': (slug, name, switchToIt, profile) =>
      read(['boards', 'create', '--json', ...options({ name, switch: switchToIt }), '--', slug], profile),
    'kanban-remove-board': (slug, forGood, profile) =>
      runKanban(['boards', 'remove', ...options({ delete: forGood }), '--', slug], { profile }),
    'kanban-list-tasks': (filter) =>
      read(['list', '--json', ...options({ archived: filter?.includeArchived })], filter?.profile),
    'kanban-get-task': (id, profile) => read(['show', '--json', '--', id], profile),
    'kanban-create-task': ({ title, body, assignee, priority, workspace, triage }, profile) =>
      read(['create', '--json', ...options({ body, assignee, priority, workspace, triage }), '--', title], profile),
    'kanban-assign-task': withText('assign'),
    'kanban-complete-task': withText('complete'),
    'kanban-block-task': withText('block'),
    'kanban-schedule-task': withText('schedule'),
    'kanban-reclaim-task': withText('reclaim'),
    'kanban-comment-task': withText('comment'),
    'kanban-unblock-task': plain('unblock'),
    'kanban-archive-task': plain('archive'),
    'kanban-promote-task': plain('promote'),
    'kanban-specify-task': plain('specify', SPECIFY_LIMIT_MS),
    'kanban-dispatch-once': (dryRun, profile) =>
      read(['dispatch', '--json', ...options({ 'dry-run': dryRun })], profile),
  } satisfies Handlers<typeof boardChannels>;
}

const onThisMachine = handlersOn(kanbanOn(runEngineCommand));

/** The commands again, with what it takes to work on the tasks that are `meant`. */
const workingOn = (meant: (task: Partial<KanbanTask>) => boolean, profile?: string) =>
  handlersOn(
    kanbanOn(async (words, { timeoutMs }) => {
      const { success, data } = await onThisMachine['kanban-list-tasks']({ profile });
      // An engine that words its list otherwise still takes the command. Then any agent may be meant.
      const tasks = success ? (listOf(data).map(fieldsOf) as Partial<KanbanTask>[]) : undefined;
      const assignees = tasks?.filter(meant).map(({ assignee }) => assignee ?? null) ?? (await listProfileNames());
      return runEngineCommand(words, { timeoutMs, ...(await workerEnvironment(assignees, profile)) });
    }),
  );

/** What is called running and the agent's on the boards of others. Never rejects. */
async function tasksElsewhere(agent: string): Promise<{ id: string; board: string }[]> {
  const boards = (await listProfileNames()).filter((it) => it !== agent);
  const found = boards.map(async (board) => {
    const { data } = await onThisMachine['kanban-list-tasks']({ profile: board });
    const tasks = listOf(data).map(fieldsOf) as Partial<KanbanTask>[];
    return tasks.flatMap(({ id, assignee, status }) =>
      id && assignee === agent && status === 'running' ? { id, board } : [],
    );
  });
  return (await Promise.all(found)).flat();
}

/** The agents on whose boards this one may be at work: the task of a worker that was killed is called running, too. */
export const boardsWith = async (agent: string) => [
  ...new Set((await tasksElsewhere(agent)).map(({ board }) => board)),
];

/** Ends what an agent does on the boards of others, whose engines go on: a task without its agent is blocked. Never rejects. */
export async function stopTasksOf(agent: string): Promise<void> {
  const tasks = await tasksElsewhere(agent);
  await Promise.all(tasks.map(({ id, board }) => onThisMachine['kanban-block-task'](id, '', board)));
}

export const boardHandlers = {
  everywhere: { 'kanban-list-kavrin-hq-tasks': () => ({ success: false, error: HQ_NEEDS_SSH }) },
  local: {
    ...onThisMachine,
    'kanban-specify-task': (id, profile) =>
      workingOn((task) => task.id === id, profile)['kanban-specify-task'](id, profile),
    'kanban-dispatch-once': (dryRun, profile) =>
      workingOn(({ status }) => status === 'ready', profile)['kanban-dispatch-once'](dryRun, profile),
  },
  http: handlersOn(unsupportedInRemote),
  ssh: {
    ...handlersOn(kanbanOn((words, { timeoutMs }) => sshRunEngine(sshHost().line, words, timeoutMs))),
    'kanban-list-kavrin-hq-tasks': () => listKavrinHqTasks((path) => sshReadFile(sshHost().line, path)),
  },
} satisfies Served<typeof boardChannels>;
