import { DatabaseSync } from 'node:sqlite';
import { setImmediate as breathe } from 'node:timers/promises';
import { STORE } from '../names.ts';
import { addressesIn, unreadable } from './described.ts';
import type { Thing } from './thing.ts';

/** What in a store can write an address into a conversation later: all views, and the triggers that name these tables. */
const REWRITES = `
  SELECT type, name, sql FROM sqlite_schema WHERE type = 'view'
    OR (type = 'trigger' AND (sql LIKE '%sessions%' OR sql LIKE '%desktop\\_%' ESCAPE '\\'))
    OR (name IN ('sessions', 'desktop_session_model_overrides') AND sql LIKE 'CREATE VIRTUAL%')`;
/** So can a column that computes its value, or has one unless told otherwise. Plain words, numbers and times are none. */
const COMPUTED = `
  SELECT 'column' AS type, t.name || '.' || c.name AS name, c.hidden || ' ' || coalesce(c.dflt_value, '') AS sql
    FROM sqlite_schema t, pragma_table_xinfo(t.name) c
    WHERE t.type = 'table' AND t.sql NOT LIKE 'CREATE VIRTUAL%' AND (t.name = 'sessions' OR t.name LIKE 'desktop\\_%' ESCAPE '\\')
      AND (c.hidden > 1 OR c.dflt_value IS NOT NULL)`;
const PLAIN_DEFAULT = /^0 (?:NULL|-?[\d.]+|'[\w{}[\] -]*'|""|CURRENT_\w+|\(?strftime\('%s', *'now'\)\)?)$/i;

/** What conversations remember: engines send the next prompt there. */
const REMEMBERED = [
  ['sessions', 'model_config', 'CAST(model_config AS BLOB)', 'typeof(model_config)'],
  ['desktop_session_model_overrides', 'base_url', "CAST(json_object('base_url', base_url) AS BLOB)", "'text'"],
] as const;
/** After so many rows the window gets its turn. */
const ROWS_AT_ONCE = 500;

/** Where the conversations of a store would send, and what in it could change that. The rest of them is taken over without a word. */
export async function thingsInStore(file: string): Promise<Thing[]> {
  using store = new DatabaseSync(file, { readOnly: true, timeout: 5000 });
  const rows = (sql: string) => store.prepare(sql).all() as Record<'type' | 'name' | 'sql', string>[];
  const odd = [...rows(REWRITES), ...rows(COMPUTED).filter(({ sql }) => !PLAIN_DEFAULT.test(sql))];
  const things = odd.map(({ type, name, sql }) => unreadable(STORE, sql, `${type} ${name}`));
  for (const [table, column, said, type] of REMEMBERED) {
    const plain =
      "SELECT 1 FROM sqlite_schema s, pragma_table_xinfo(s.name) c WHERE s.name = ? AND c.name = ? AND s.type = 'table'";
    if (!store.prepare(`${plain} AND s.sql NOT LIKE 'CREATE VIRTUAL%'`).get(table, column)) continue;
    let count = 0;
    for (const row of store.prepare(`SELECT DISTINCT ${said} AS said, ${type} AS type FROM ${table}`).iterate()) {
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
