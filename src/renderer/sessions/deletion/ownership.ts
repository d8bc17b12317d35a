import type { SessionDeletionOwnership } from '../../../shared/history/items.ts';
import { listOf } from '../../../shared/record.ts';

/** Each session's conversation. The segments of one conversation share the same record. */
export type Ownership = ReadonlyMap<string, SessionDeletionOwnership>;

export const UNKNOWN_OWNERSHIP: Ownership = new Map();

/**
 * What can be believed of an answer about these ids; it may come from an engine on another machine. A malformed row is
 * left out, and two rows that claim the same session discredit all.
 */
export function deletionOwnership(ids: readonly string[], rows: unknown): Ownership {
  const allowed = new Set(ids);
  const ownership = new Map<string, SessionDeletionOwnership>();
  for (const row of listOf(rows) as (Partial<SessionDeletionOwnership> | null)[]) {
    if (!isSound(row, allowed)) continue;
    if (row.selectedIds.some((id) => ownership.has(id))) return UNKNOWN_OWNERSHIP;
    for (const id of row.selectedIds) ownership.set(id, row);
  }
  return ownership;
}

function isSound(
  row: Partial<SessionDeletionOwnership> | null | undefined,
  allowed: ReadonlySet<string>,
): row is SessionDeletionOwnership {
  const { id = '', selectedIds, segmentCount = Number.NaN, projectFolders } = row ?? {};
  return (
    isDistinct(selectedIds) &&
    selectedIds.includes(id) &&
    selectedIds.every((selected) => allowed.has(selected)) &&
    Number.isSafeInteger(segmentCount) &&
    segmentCount >= selectedIds.length &&
    isDistinct(projectFolders) &&
    projectFolders.every((folder) => folder.trim() !== '')
  );
}

const isDistinct = (list: unknown): list is string[] =>
  Array.isArray(list) && list.every((entry) => typeof entry === 'string') && new Set(list).size === list.length;

export const sameDeletionFolders = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((folder) => other.includes(folder));

/** What a failure's text ends with, after the last colon. */
export function failureCode(failure: unknown): string {
  const text = (failure instanceof Error && failure.message) || String(failure);
  return text.slice(text.lastIndexOf(':') + 1).trimStart();
}

export const sessionDeletionNeedsUpgrade = (failure: unknown): boolean =>
  failureCode(failure) === 'session-deletion-upgrade-required';
