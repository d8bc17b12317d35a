/** The host's `models.json` as text. Others keep it too: fields and rows that can't be read here stay as they are. */
import { randomUUID } from 'node:crypto';
import type { SavedModel, SavedModelFields } from '../../../../shared/models/saved-model.ts';
import { fieldsOf, listOf } from '../../../../shared/record.ts';
import { libraryIdentity } from '../../../model-library/index.ts';
import { parseJson } from '../../../shared-files/index.ts';
import { RemoteError } from '../../failure.ts';
import { keptElsewhere, normalizeRemoteSavedModel } from '../../http/models/rows.ts';

/** A damaged file lists nothing. */
export const parseSshSavedModels = (text: string | undefined): SavedModel[] =>
  listOf(parseJson(text)).flatMap((row, index) => normalizeRemoteSavedModel(row, index) ?? []);

/** For a change: a damaged file is never written over. */
function storedRows(text: string | undefined): unknown[] {
  const rows = text?.trim() ? parseJson(text) : [];
  if (!Array.isArray(rows)) throw new RemoteError('ssh-library-damaged');
  return rows;
}

const textOf = (rows: unknown[]) => JSON.stringify(rows, null, 2);
const hasId = (id: string) => (row: unknown, index: number) => normalizeRemoteSavedModel(row, index)?.id === id;

/** The given fields laid over a stored row, under the names that every reader prefers. */
function changed(stored: unknown, fields: SavedModelFields) {
  const given = keptElsewhere(fields);
  const row: Record<string, unknown> = { ...fieldsOf(stored), ...given };
  if ('baseUrl' in given) delete row.base_url;
  if ('apiMode' in given) delete row.api_mode;
  const read = normalizeRemoteSavedModel(row, 0);
  if (!read) throw new RemoteError('model-row-invalid');
  return { row, read };
}

/** No text when the route is saved already: then `row` is that one. */
export function withSavedModel(text: string | undefined, asked: SavedModelFields): { row: SavedModel; text?: string } {
  const { row, read } = changed(
    { id: randomUUID(), createdAt: Date.now() },
    { ...asked, baseUrl: asked.baseUrl ?? '' },
  );
  const present = parseSshSavedModels(text).find((other) => libraryIdentity(other) === libraryIdentity(read));
  return present ? { row: present } : { row: read, text: textOf([...storedRows(text), row]) };
}

/** Nothing when there is no such row. */
export function withChangedModel(text: string | undefined, id: string, changes: SavedModelFields): string | undefined {
  const rows = storedRows(text);
  const index = rows.findIndex(hasId(id));
  return index < 0 ? undefined : textOf(rows.with(index, changed(rows[index], changes).row));
}

/** Nothing when there is no such row. */
export function withoutModel(text: string | undefined, id: string): string | undefined {
  const rows = storedRows(text);
  const kept = rows.filter((row, index) => !hasId(id)(row, index));
  return kept.length < rows.length ? textOf(kept) : undefined;
}
