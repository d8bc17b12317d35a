import type { DatabaseSync } from 'node:sqlite';

interface Column {
  name: string;
  type: string;
  notnull: 0 | 1;
  dflt_value: string | null;
  /** Its place in the table's key, from 1. */
  pk: number;
}

/** Behind the highest number that a row can have no other gets one, and JavaScript reads none beyond 2^53. */
const HIGHEST_ID = '(1 << 52)';

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** Rows of a table for which the engine's own has no room, as two with the same id. */
export interface LostRows {
  table: string;
  count: number;
}

/**
 * Copies the rows of the attached database `archived` into the store, and nothing that could act later: no trigger, no
 * view, no default. What the store lacks is added without any rule but its key. The tables that the store's maker has
 * filled are its own notes, and search indexes fill themselves.
 */
export function fillStore(store: DatabaseSync): LostRows[] {
  const all = <Row>(sql: string, ...values: string[]) => store.prepare(sql).all(...values) as Row[];
  const columnsOf = (schema: string, table: string) =>
    all<Column>(`SELECT * FROM pragma_table_info(?, ?)`, table, schema);
  const tablesOf = (schema: string) =>
    new Map(
      all<{ name: string; type: string }>('SELECT name, type FROM pragma_table_list WHERE schema = ?', schema).map(
        ({ name, type }) => [name.toLowerCase(), { name, type }],
      ),
    );

  function addMissing(table: string, brought: readonly Column[], present: readonly Column[]): void {
    const known = new Set(present.map(({ name }) => name.toLowerCase()));
    const missing = brought.filter(({ name }) => !known.has(name.toLowerCase()));
    // In quotation marks a type can't be anything else.
    const plain = missing.map(({ name, type }) => `${quoted(name)} ${type && quoted(type)}`);
    if (present.length > 0) {
      for (const column of plain) store.exec(`ALTER TABLE main.${quoted(table)} ADD COLUMN ${column}`);
      return;
    }
    const key = brought.filter(({ pk }) => pk > 0).sort((one, other) => one.pk - other.pk);
    const rule = key.length > 0 ? [`PRIMARY KEY (${key.map(({ name }) => quoted(name))})`] : [];
    store.exec(`CREATE TABLE main.${quoted(table)} (${[...plain, ...rule]})`);
  }

  function copyRows(table: string): number {
    const brought = columnsOf('archived', table);
    addMissing(table, brought, columnsOf('main', table));
    const names = new Set(brought.map(({ name }) => name.toLowerCase()));
    const targets = columnsOf('main', table).flatMap((column) => {
      const value = valueFor(column, names.has(column.name.toLowerCase()), present.has(table.toLowerCase()));
      return value === undefined ? [] : [{ name: quoted(column.name), value }];
    });
    // An index of the archive may say something else than its table.
    const from = `FROM archived.${quoted(table)} NOT INDEXED`;
    const { changes } = store
      .prepare(
        `INSERT OR IGNORE INTO main.${quoted(table)} (${targets.map(({ name }) => name)})
          SELECT ${targets.map(({ value }) => value)} ${from}`,
      )
      .run();
    return Number(all<{ count: number }>(`SELECT count(*) AS count ${from}`)[0]?.count) - Number(changes);
  }

  const present = tablesOf('main');
  const brought = tablesOf('archived');
  const indexes = [...brought.values(), ...present.values()].filter(({ type }) => type === 'virtual');
  const isOfIndex = (name: string) => indexes.some((index) => name.startsWith(`${index.name.toLowerCase()}_`));
  const lost: LostRows[] = [];
  for (const [key, { name, type }] of brought) {
    if (type !== 'table' || key.startsWith('sqlite_') || isOfIndex(key)) continue;
    const here = present.get(key);
    if (here && here.type !== 'table') continue;
    if (here && all(`SELECT 1 FROM main.${quoted(name)} LIMIT 1`).length > 0) continue;
    const count = copyRows(name);
    if (count > 0) lost.push({ table: name, count });
  }
  // Ids of what was deleted are given to nobody else.
  if (present.has('sqlite_sequence') && brought.has('sqlite_sequence'))
    store.exec(`
      DELETE FROM main.sqlite_sequence WHERE name IN (SELECT name FROM archived.sqlite_sequence);
      INSERT INTO main.sqlite_sequence
        SELECT name, seq FROM archived.sqlite_sequence WHERE typeof(seq) = 'integer' AND seq < ${HIGHEST_ID}`);
  return lost;
}

/** What a column gets of a row; nothing where its own default is right. `isOurs` says that the store has the table itself. */
function valueFor(
  { name, type, notnull, dflt_value: usual, pk }: Column,
  isBrought: boolean,
  isOurs: boolean,
): string | undefined {
  const empty = usual ?? (/char|clob|text/i.test(type) ? "''" : '0');
  if (!isBrought) return notnull && usual === null ? empty : undefined;
  // The row's own number, for which SQLite takes nothing else; without one it gets the next.
  const isUsable = `typeof(${quoted(name)}) = 'integer'${isOurs ? ` AND ${quoted(name)} < ${HIGHEST_ID}` : ''}`;
  if (pk > 0 && /^integer$/i.test(type)) return `iif(${isUsable}, ${quoted(name)}, NULL)`;
  return notnull ? `coalesce(${quoted(name)}, ${empty})` : quoted(name);
}
