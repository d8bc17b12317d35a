/** What was done to conversations, for every list to show without reading again. */
export type SessionManagementChange =
  | { kind: 'rename'; id: string; title: string }
  | { kind: 'folder'; id: string; folder: string | null }
  | { kind: 'delete'; ids: ReadonlySet<string> };

/** The rows as they are after the change. */
export function withChange<Row extends { id: string }>(rows: readonly Row[], change: SessionManagementChange): Row[] {
  if (change.kind === 'delete') return rows.filter((row) => !change.ids.has(row.id));
  const changed = change.kind === 'rename' ? { title: change.title } : { contextFolder: change.folder };
  return rows.map((row) => (row.id === change.id ? { ...row, ...changed } : row));
}
