import { DatabaseSync } from 'node:sqlite';
import { setImmediate as breathe } from 'node:timers/promises';
import { textOf } from '../../../../shared/record.ts';
import { STORE } from '../names.ts';
import { addressesIn, unreadable } from './described.ts';
import type { Thing } from './thing.ts';

/** Where conversations remember an address: engines send the next prompt there. As bytes, since a text may hold a zero. */
const REMEMBERED = [
  ['sessions', 'model_config', 'CAST(model_config AS BLOB)', 'typeof(model_config)'],
  ['desktop_session_model_overrides', 'base_url', "CAST(json_object('base_url', base_url) AS BLOB)", "'text'"],
] as const;
/** After so many rows the window gets its turn. */
const ROWS_AT_ONCE = 500;

/** The tables as SQLite knows them, whatever the rows of the schema are called, and in any case. */
const OURS = `pragma_table_list t
  WHERE t.schema = 'main' AND (t.name LIKE 'sessions' OR t.name LIKE 'desktop\\_%' ESCAPE '\\')`;
/** What else than a prompt can write into these tables: a column's own value, and a key that follows another table. */
const COLUMNS = `
  SELECT t.name, t.type AS text FROM ${OURS} AND t.type = 'virtual'
  UNION ALL SELECT t.name || '.' || c.name, c.hidden || ' ' || coalesce(c.dflt_value, '')
    FROM pragma_table_xinfo(t.name) c, ${OURS} AND t.type = 'table' AND (c.hidden > 1 OR c.dflt_value IS NOT NULL)
  UNION ALL SELECT t.name || '.' || f."from", f.on_update
    FROM pragma_foreign_key_list(t.name) f, ${OURS} AND f.on_update <> 'NO ACTION'`;
/** Plain words, numbers and times are no address. */
const PLAIN_DEFAULT = /^0 (?:NULL|-?[\d.]+|'[\w{}[\] -]*'|""|CURRENT_\w+|\(?strftime\('%s', *'now'\)\)?)$/i;

/** Whether a statement of the schema can write an address later: a view does, or a trigger that names these tables. */
const isRewriting = (sql: string) =>
  !/^CREATE (?:TABLE|(?:UNIQUE )?INDEX|VIRTUAL TABLE) /i.test(sql) &&
  !(/^CREATE TRIGGER /i.test(sql) && !/sessions|desktop_/i.test(sql));

/** Where the conversations of a store would send, and what in it could change that. The rest of them is taken over without a word. */
export async function thingsInStore(file: string): Promise<Thing[]> {
  using store = new DatabaseSync(file, { readOnly: true, timeout: 5000 });
  const all = (sql: string) =>
    store
      .prepare(sql)
      .all()
      .map(({ name, text }) => [textOf(name), textOf(text)] as const);
  const statements = all('SELECT name, sql AS text FROM sqlite_schema WHERE sql IS NOT NULL');
  const odd = [
    ...statements.filter(([, sql]) => isRewriting(sql)),
    ...all(COLUMNS).filter(([, text]) => !PLAIN_DEFAULT.test(text)),
  ];
  const things = odd.map(([name, text]) => unreadable(STORE, text, name));
  const hasColumn = store.prepare(
    `SELECT 1 FROM pragma_table_list t, pragma_table_xinfo(t.name) c WHERE t.type = 'table' AND t.name LIKE ? AND c.name LIKE ?`,
  );
  for (const [table, column, said, type] of REMEMBERED) {
    if (!hasColumn.get(table, column)) continue;
    let count = 0;
    // An index may have been made to say something else than its table.
    const rows = store.prepare(`SELECT DISTINCT ${said} AS said, ${type} AS type FROM ${table} NOT INDEXED`);
    for (const row of rows.iterate()) {
      things.push(...remembered(row.said as Uint8Array | null, row.type as string));
      if (++count % ROWS_AT_ONCE === 0) await breathe();
    }
  }
  return [...new Map(things.map((thing) => [thing.id + thing.content, thing])).values()];
}

function remembered(said: Uint8Array | null, type: string): Thing[] {
  const text = Buffer.from(said ?? []).toString('utf8');
  if (text === '') return [];
  try {
    if (type !== 'text') throw new TypeError(type);
    return [...addressesIn(STORE, { said: JSON.parse(text) })];
  } catch {
    return [{ ...unreadable(STORE, text, 'model_config'), id: `${STORE} remembers ${text}` }];
  }
}
