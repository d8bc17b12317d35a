/*
 * Writes the cached session list as JSON text and reads it back in pieces. The writer puts a fixed
 * first line, then lines of rows, then a closing line; the reader relies on exactly that layout to
 * parse each line alone, resting in between.
 */
import { open, readFile } from 'node:fs/promises';
import { whenFree } from '../../../platform/files/index.ts';
import {
  type CachedSession,
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
} from '../../../shared/history/sessions.ts';
import { fieldsOf, ifText, jsonOf } from '../../../shared/record.ts';
import { createRest } from '../rest.ts';

// The file is one JSON object with a line for every few hundred rows, so that it can be made and parsed piece by piece.

const ROWS_IN_A_LINE = 500;
/**
 * Also the sign by which the reader knows the layout; text that starts otherwise is parsed as a
 * whole.
 */
const FIRST_LINE = '{"sessions":[';

export async function writeCacheText(path: string, sessions: readonly CachedSession[]): Promise<void> {
  const file = await open(path, 'w', 0o600);
  try {
    await file.appendFile(FIRST_LINE);
    for (let from = 0; from < sessions.length; from += ROWS_IN_A_LINE) {
      // Cuts off the array's brackets. 1200 rows make lines of 500, 500 and 200, and the comma
      // written before a line break ends the line before it.
      const rows = JSON.stringify(sessions.slice(from, from + ROWS_IN_A_LINE)).slice(1, -1);
      await file.appendFile(`${from > 0 ? ',' : ''}\n${rows}`);
    }
    await file.appendFile(`\n],"lastSync":${Math.floor(Date.now() / 1000)}}`);
  } finally {
    await file.close();
  }
}

/** Nothing of a file that is missing or damaged: the next sync finds everything again. */
export async function readCacheText(path: string): Promise<CachedSession[]> {
  const text = await whenFree(() => readFile(path, 'utf8')).catch(() => '');
  const [first, ...lines] = text.split('\n');
  if (first !== FIRST_LINE) return readRows(fieldsOf(jsonOf(text)).sessions);
  const rest = createRest();
  const sessions: CachedSession[] = [];
  // The last line is the closing one and holds no rows.
  for (const line of lines.slice(0, -1)) {
    sessions.push(...readRows(jsonOf(`[${line.endsWith(',') ? line.slice(0, -1) : line}]`)));
    await rest();
  }
  return sessions;
}

/**
 * Rows without a text id are dropped, since sessions are looked up by it.
 */
const readRows = (rows: unknown): CachedSession[] =>
  Array.isArray(rows) ? rows.filter((row) => typeof fieldsOf(row).id === 'string').map(readRow) : [];

function readRow(row: CachedSession): CachedSession {
  const { unrecognizedInitiator, ...rest } = row;
  // The kind is normalized below, so the flag has to carry on what the kind may no longer show
  // when the row is written and read again.
  const unknown = unrecognizedInitiator === true || hasUnrecognizedSessionInitiator(row.initiatorKind);
  return {
    ...rest,
    initiatorKind: normalizeSessionInitiatorKind(row.initiatorKind),
    ...(unknown && { unrecognizedInitiator: true }),
    contextFolder: ifText(row.contextFolder) ?? null,
  };
}
