/*
 * Types the requests for kanban boards and their tasks. Most task actions share one of two
 * argument lists, made by the two helpers below, and the rest spell out their own. The profile's
 * place differs: inside the filter when listing tasks, after the input when creating one.
 */
import type {
  CompanionTasks,
  KanbanBoard,
  KanbanResult,
  KanbanTask,
  KanbanTaskDetail,
  KanbanTaskInput,
} from '../../shared/engine/boards.ts';
import { call } from '../channel.ts';

/**
 * The table calls these helpers while the module loads, so both must stand above it.
 */
const onTask = () => call<[taskId: string, profile?: string], KanbanResult>();
/**
 * The profile comes third here. Without a text, pass `undefined` in its place: `('t1', 'work')`
 * would send "work" as the text.
 */
const onTaskWithText = () => call<[taskId: string, text?: string, profile?: string], KanbanResult>();

/** None of these rejects. Tasks are listed and made on the profile's current board. */
export const boardChannels = {
  'kanban-list-boards': call<[includeArchived?: boolean, profile?: string], KanbanResult<KanbanBoard[]>>(),
  'kanban-current-board': call<[profile?: string], KanbanResult<KanbanBoard>>(),
  'kanban-switch-board': call<[slug: string, profile?: string], KanbanResult>(),
  'kanban-create-board': call<
    [slug: string, name?: string, switchToIt?: boolean, profile?: string],
    KanbanResult<KanbanBoard>
  >(),
  'kanban-remove-board': call<[slug: string, forGood?: boolean, profile?: string], KanbanResult>(),
  'kanban-list-tasks': call<[filter?: { includeArchived?: boolean; profile?: string }], KanbanResult<KanbanTask[]>>(),
  'kanban-get-task': call<[taskId: string, profile?: string], KanbanResult<KanbanTaskDetail>>(),
  'kanban-create-task': call<[input: KanbanTaskInput, profile?: string], KanbanResult<KanbanTask>>(),
  'kanban-assign-task': onTaskWithText(),
  'kanban-complete-task': onTaskWithText(),
  'kanban-block-task': onTaskWithText(),
  'kanban-unblock-task': onTask(),
  'kanban-archive-task': onTask(),
  'kanban-promote-task': onTask(),
  'kanban-schedule-task': onTaskWithText(),
  'kanban-specify-task': onTask(),
  'kanban-reclaim-task': onTaskWithText(),
  'kanban-comment-task': onTaskWithText(),
  'kanban-dispatch-once': call<[dryRun?: boolean, profile?: string], KanbanResult<{ spawned?: unknown[] }>>(),
  'kanban-list-kavrin-hq-tasks': call<[], CompanionTasks>(),
};
