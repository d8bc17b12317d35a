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

const SQLITE_CORRUPT = 11;
/** So many numbers in a row without anything that can be read are the end of a table. */
const MOST_MISSED = 100_000;

/** Nothing where `read` comes upon a damaged page. */
function orDamaged<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch (error) {
    if ((Number((error as { errcode?: number }).errcode) & 0xff) === SQLITE_CORRUPT) return undefined;
    throw error;
  }
}

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** Rows of a table that can't be read, or for which the engine's own has no room, as two with the same id. */
export interface LostRows {
  table: string;
  count: number;
}

/**
 * Copies the rows of the attached database `archived` into the store, and nothing that could act later: no trigger, no
 * view, no default. What the store lacks is added without any rule but its key. The tables that the store's maker has
 * filled are its own notes, and search indexes fill themselves. `reader` has the archive open too: a damaged page that is
 * come upon in a transaction ends that.
 */
export function fillStore(store: DatabaseSync, reader: DatabaseSync): LostRows[] {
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
    const name = quoted(table);
    const copy = `INSERT OR IGNORE INTO main.${name} (${targets.map((target) => target.name)})
      SELECT ${targets.map(({ value }) => value)} FROM archived.${name} NOT INDEXED`;
    // Only for this is each value read to its end.
    const look = `SELECT ${brought.map((column) => `typeof(max(${quoted(column.name)}))`)} FROM ${name} NOT INDEXED`;
    const count = (of: string) => Number(reader.prepare(`SELECT count(*) AS count FROM ${of}`).get()?.count);
    // An index of the archive may say something else than its table.
    if (orDamaged(() => reader.prepare(look).get()))
      return count(`${name} NOT INDEXED`) - Number(store.prepare(copy).run().changes);
    const copied = copyReadable(name, look, copy);
    return Math.max(1, (orDamaged(() => count(name)) ?? 0) - copied);
  }

  /** Copies in pieces, which grow until they come upon a damaged page, and then close in on its rows. */
  function copyReadable(name: string, look: string, copy: string): number {
    const next = reader.prepare(`SELECT min(rowid) AS id FROM ${name} NOT INDEXED WHERE rowid >= ?`);
    const seen = reader.prepare(`${look} WHERE rowid BETWEEN ? AND ?`);
    const piece = store.prepare(`${copy} WHERE rowid BETWEEN ? AND ?`);
    let copied = 0;
    for (let [from, size, missed] = [1, 1, 0]; missed < MOST_MISSED; ) {
      const row = orDamaged(() => next.get(from));
      if (row?.id === null) break;
      const first = Number(row?.id ?? from);
      if (row && orDamaged(() => seen.get(first, first + size - 1))) {
        copied += Number(piece.run(first, first + size - 1).changes);
        [from, size, missed] = [first + size, size * 2, 0];
      } else if (size > 1) size /= 2;
      else [from, missed] = [first + 1, missed + 1];
    }
    return copied;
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
