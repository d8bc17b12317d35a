import type { ChatMessage } from '../../conversation/index.ts';

type Rows = readonly ChatMessage[];

/** By its first row, what is known of a conversation: its rows when it was last asked, and the marks of all it ever had. */
const conversations = new WeakMap<ChatMessage, { rows: Rows; marks: Set<string> }>();

/**
 * False when no row has that id, belongs to that call or stands beside that turn; true means that one may. Each event of
 * a turn asks, which may have tens of thousands of rows: only those that are new since the last question are read.
 */
export function mayHold(rows: Rows, mark: string): boolean {
  const [first] = rows;
  if (!first) return false;
  const known = conversations.get(first) ?? { rows: [], marks: new Set() };
  if (known.rows !== rows) {
    const alike = Math.min(rows.length, known.rows.length);
    for (let index = 0; index < alike; index++) if (rows[index] !== known.rows[index]) note(rows[index], known.marks);
    for (let index = alike; index < rows.length; index++) note(rows[index], known.marks);
    known.rows = rows;
    conversations.set(first, known);
  }
  return known.marks.has(mark);
}

/** Puts a row into a list that is being written. */
export function insertRow(rows: ChatMessage[], index: number, row: ChatMessage): void {
  rows.splice(index, 0, row);
  const known = conversations.get(rows[0] as ChatMessage);
  if (known) note(row, known.marks);
}

function note(row: ChatMessage | undefined, marks: Set<string>): void {
  if (!row) return;
  marks.add(row.id);
  if (row.kind === 'tool_call' || row.kind === 'tool_result') marks.add(row.callId);
  else if ('aside' in row && row.aside?.during) marks.add(row.aside.during);
}
