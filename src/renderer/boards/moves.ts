export const COLUMNS = ['triage', 'todo', 'scheduled', 'ready', 'running', 'blocked', 'review', 'done'];
export const ARCHIVED_COLUMN = 'archived';
export const STATUS_TONE: Record<string, 'accent' | 'ok' | 'warn' | 'bad' | undefined> = {
  running: 'accent',
  blocked: 'bad',
  review: 'warn',
  done: 'ok',
};

export type MoveAction = 'complete' | 'archive' | 'block' | 'unblock' | 'reclaim' | 'promote' | 'schedule';

const MOVES: [from: string[], to: string, action: MoveAction][] = [
  [COLUMNS.filter((status) => status !== 'done'), 'done', 'complete'],
  [COLUMNS, ARCHIVED_COLUMN, 'archive'],
  [['todo', 'ready', 'running'], 'blocked', 'block'],
  [['blocked'], 'ready', 'unblock'],
  [['running'], 'ready', 'reclaim'],
  [['triage', 'todo', 'scheduled'], 'ready', 'promote'],
  [['todo', 'ready'], 'scheduled', 'schedule'],
];

/** The engine's verb for a move; nothing for one that only an agent or the command line may make. */
export const dragAction = (from: string, to: string): MoveAction | undefined =>
  MOVES.find(([sources, target]) => target === to && sources.includes(from))?.[2];

export const isValidDragTransition = (from: string, to: string) => dragAction(from, to) !== undefined;

/** In the order of the columns. */
export const targetsOf = (from: string) =>
  [...COLUMNS, ARCHIVED_COLUMN].filter((to) => isValidDragTransition(from, to));

/** The nearest column on that side that takes the task; else the neighbour, so that the refusal can name it. */
export function columnBeside(from: string, step: 1 | -1): string | undefined {
  const at = COLUMNS.indexOf(from);
  const ahead = step > 0 ? COLUMNS.slice(at + 1) : COLUMNS.slice(0, at).reverse();
  return ahead.find((to) => isValidDragTransition(from, to)) ?? ahead[0];
}

export const PRIORITIES = [
  [0, 'kanban.priorityNormal'],
  [-1, 'kanban.priorityLow'],
  [1, 'kanban.priorityHigh'],
  [2, 'kanban.priorityUrgent'],
] as const;
