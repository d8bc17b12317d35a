import type { SessionDeletionOwnership } from '../../../shared/history/items.ts';
import { textsOf } from '../../../shared/record.ts';
import { tableColumns } from '../columns.ts';
import { readSessionContextFolders } from '../folders/index.ts';
import { COMPRESSION_DELETION_COLUMNS, EXACT_SESSION_DELETION_SQL, SESSION_DELETION_SQL } from '../sql/index.ts';
import type { Store } from '../store.ts';

/** One stored session of a conversation that is to be deleted. */
export interface SessionDeletionRow {
  /** The requested id that stands for the conversation. */
  selected_id: string;
  segment_id: string;
  folders: string[];
}

/** The distinct ids of a request in their order, without blanks around them. */
export function normalizeDeletionIds(ids: unknown): string[] {
  const texts = textsOf(ids);
  return [...new Set(texts.map((id) => id.trim()))].filter((id) => id !== '');
}

/** Every stored session that goes when these are deleted, with the folders it is bound to. */
export function readSessionDeletionRows(db: Store, ids: readonly string[]): SessionDeletionRow[] {
  const columns = tableColumns(db, 'sessions');
  const known = COMPRESSION_DELETION_COLUMNS.every((column) => columns.has(column));
  const rows = db.prepare(known ? SESSION_DELETION_SQL : EXACT_SESSION_DELETION_SQL).all(JSON.stringify(ids)) as {
    selected_id: string;
    segment_id: string;
  }[];
  const segments = rows.map((row) => row.segment_id);
  const folders = readSessionContextFolders(db, segments, { strict: true });
  return rows.map((row) => {
    const folder = folders.get(row.segment_id);
    return { ...row, folders: folder ? [folder] : [] };
  });
}

/** The conversations as the user is asked about them. */
export function describeSessionDeletion(
  rows: readonly SessionDeletionRow[],
  ids: readonly string[],
): SessionDeletionOwnership[] {
  const requested = new Set(ids);
  const conversations = Map.groupBy(rows, (row) => row.selected_id);
  return [...conversations].map(([id, segments]) => ({
    id,
    selectedIds: segments.map((row) => row.segment_id).filter((segment) => requested.has(segment)),
    segmentCount: segments.length,
    projectFolders: [...new Set(segments.flatMap((row) => row.folders))].sort(),
  }));
}

/**
 * Refuses to delete anything but what the user was shown. Without a preview nothing may belong to a project.
 * `expected` are the rows of the preview.
 */
export function assertSessionDeletionScope(
  rows: readonly SessionDeletionRow[],
  expected: readonly SessionDeletionRow[] | undefined,
): void {
  if (!expected) {
    const owned = rows.some((row) => row.folders.length > 0);
    if (owned) throw new Error('session-deletion-project-confirmation-required');
  } else if (scopeText(rows) !== scopeText(expected)) {
    throw new Error('session-deletion-scope-changed');
  }
}

const scopeText = (rows: readonly SessionDeletionRow[]): string =>
  JSON.stringify(rows.map((row) => [row.selected_id, row.segment_id, row.folders]));
