/*
 * Keeps a JSON file per profile that maps task ids to the session that owns them. Each change
 * loads the whole file, alters the map and writes it all back. A missing file means no tasks, but
 * one that can't be read or parsed stops the operation before the write, so its contents aren't
 * replaced by a nearly empty map. Recording and clearing a task report failures to the log, while
 * loading and marking deleted parents throw.
 */
import { join } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { fieldsOf, textOf } from '../../../shared/record.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';

const BACKGROUND_OWNERSHIP_FALLBACK_FILE = 'background-task-ownership-fallback.json';

export interface FallbackTask {
  parentSessionId: string;
  question: string;
  parentDeleted: boolean;
  /** Milliseconds. */
  updatedAt: number;
}

type Tasks = Map<string, FallbackTask>;

/** Owners of background tasks that were recorded while the sidecar database was unusable. */
export function loadFallbackBackgroundOwnership(profile?: string): Tasks {
  try {
    return parseTasks(readFile(profile));
  } catch (error) {
    console.error('[background-sidecar] Failed to load fallback ownership:', error);
    throw new Error('Failed to load fallback background ownership');
  }
}

export function persistFallbackBackgroundOwnership(
  parentSessionId: string,
  taskId: string,
  question: string,
  profile?: string,
): boolean {
  try {
    const tasks = loadFallbackBackgroundOwnership(profile);
    const old = tasks.get(taskId);
    // A task never changes its owner. The throw lands in the catch below, so the caller gets false
    // and the file stays as it was.
    if (old && old.parentSessionId !== parentSessionId) throw new Error('background task fallback ownership collision');
    // Recording a task again with an empty question keeps the known one, and a parent marked as
    // deleted stays so.
    tasks.set(taskId, {
      parentSessionId,
      question: question || (old?.question ?? ''),
      parentDeleted: old?.parentDeleted ?? false,
      updatedAt: Date.now(),
    });
    save(tasks, profile);
    return true;
  } catch (error) {
    console.error('[background-sidecar] Failed to persist fallback ownership:', error);
    return false;
  }
}

/** The sidecar knows the task now. */
export function deleteFallbackBackgroundOwnership(taskId: string, profile?: string): void {
  try {
    const tasks = loadFallbackBackgroundOwnership(profile);
    // Without an entry for the task the file isn't touched.
    if (tasks.delete(taskId)) save(tasks, profile);
  } catch (error) {
    // The task is recorded twice then, which does no harm.
    console.error('[background-sidecar] Failed to clear fallback ownership:', error);
  }
}

export function tombstoneFallbackBackgroundParents(parentSessionIds: readonly string[], profile?: string): void {
  // Outside any try on purpose of the result: a caller learns by the exception that the parents
  // were not marked.
  const tasks = loadFallbackBackgroundOwnership(profile);
  const orphaned = [...tasks.values()].filter(
    (task) => !task.parentDeleted && parentSessionIds.includes(task.parentSessionId),
  );
  // These are the very objects held in `tasks`, so changing them is enough for `save` to write
  // them. Tasks already marked were filtered out, and a repeated call writes nothing.
  for (const task of orphaned) Object.assign(task, { parentDeleted: true, question: '', updatedAt: Date.now() });
  if (orphaned.length > 0) save(tasks, profile);
}

const filePath = (profile?: string): string =>
  join(profileHome(profile), 'desktop', BACKGROUND_OWNERSHIP_FALLBACK_FILE);

function readFile(profile?: string): string | undefined {
  try {
    return textWhenFree(filePath(profile));
  } catch (error) {
    // Only absence counts as empty; other errors, such as denied access, go on to the caller.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

function parseTasks(file: string | undefined): Tasks {
  if (file === undefined) return new Map();
  const { tasks } = JSON.parse(file);
  if (typeof tasks !== 'object' || tasks === null) throw new Error('no tasks in the file');
  // Entries are judged singly, so a damaged one drops out without costing the others. An entry
  // with a session but neither question nor deletion mark is left out, and the next save writes
  // the file without it.
  const sound = Object.entries(tasks).flatMap(([key, value]): [string, FallbackTask][] => {
    const { parentSessionId, question, parentDeleted, updatedAt } = fieldsOf(value);
    const task = {
      parentSessionId: textOf(parentSessionId).trim(),
      question: textOf(question).trim(),
      parentDeleted: parentDeleted === true,
      updatedAt: Number.isFinite(updatedAt) ? (updatedAt as number) : 0,
    };
    // With its conversation a task lost its question, but its session is still one that no list shows.
    const isWhole = task.parentSessionId && (task.question || task.parentDeleted);
    return key.trim() && isWhole ? [[key.trim(), task]] : [];
  });
  return new Map(sound);
}

function save(tasks: Tasks, profile?: string): void {
  safeWriteFile(filePath(profile), JSON.stringify({ version: 1, tasks: Object.fromEntries(tasks) }, null, 2));
}
