import {
  type BubbleMessage,
  type ChatMessage,
  isBubbleMessage,
  type ToolCallMessage,
  type ToolResultMessage,
} from '../rows/index.ts';

export type ToolRow = ToolCallMessage | ToolResultMessage;

/** What is drawn as one piece: a row, or all tool rows that follow each other. */
export type Unit =
  | { readonly kind: 'row'; readonly id: string; readonly row: Exclude<ChatMessage, ToolRow> }
  | { readonly kind: 'steps'; readonly id: string; readonly rows: readonly ToolRow[] };

/** A question and all that the agent did for it. The first turn may lack the question. */
export interface Turn {
  readonly id: string;
  readonly rows: readonly ChatMessage[];
  readonly question?: BubbleMessage;
  readonly units: readonly Unit[];
}

/**
 * Lays the rows out as turns. What didn't change since `before` keeps its identity, so that a streamed word redraws
 * nothing but its own row.
 */
export function layoutTurns(rows: readonly ChatMessage[], before: readonly Turn[]): Turn[] {
  const turns: Turn[] = [];
  let start = 0;
  for (let end = 1; end <= rows.length; end++) {
    if (end < rows.length && rows[end]?.role !== 'user') continue;
    const old = before[turns.length];
    turns.push(old && isSlice(old.rows, rows, start, end) ? old : layoutTurn(rows.slice(start, end), old));
    start = end;
  }
  return turns;
}

function isSlice(part: readonly ChatMessage[], rows: readonly ChatMessage[], start: number, end: number): boolean {
  return part.length === end - start && part.every((row, index) => row === rows[start + index]);
}

function layoutTurn(rows: readonly ChatMessage[], old: Turn | undefined): Turn {
  const [first, ...others] = rows;
  const question = first && isBubbleMessage(first) && first.role === 'user' ? first : undefined;
  const oldUnits = new Map(old?.units.map((unit) => [unit.id, unit]));
  const units = unitsOf(question ? others : rows).map((unit) => {
    const known = oldUnits.get(unit.id);
    return known && isSameUnit(known, unit) ? known : unit;
  });
  return { id: first?.id ?? '', rows, ...(question && isVisible(question) && { question }), units };
}

function unitsOf(rows: readonly ChatMessage[]): Unit[] {
  const units: Unit[] = [];
  let steps: ToolRow[] | undefined;
  for (const row of rows) {
    if (row.kind === 'tool_call' || row.kind === 'tool_result') {
      if (!steps) {
        steps = [];
        units.push({ kind: 'steps', id: row.id, rows: steps });
      }
      steps.push(row);
    } else if (isVisible(row)) {
      units.push({ kind: 'row', id: row.id, row });
      steps = undefined;
    }
  }
  return units;
}

function isSameUnit(one: Unit, other: Unit): boolean {
  if (one.kind === 'row') return other.kind === 'row' && one.row === other.row;
  return other.kind === 'steps' && isSlice(one.rows, other.rows, 0, other.rows.length);
}

/** So much text fills any screen, and a piece without text takes as much room as this much text. */
const SCREEN_CHARACTERS = 2500;
const PIECE_CHARACTERS = 150;

/** The turns that can't be seen when a transcript opens at its end, or with the turn at `first` in front. */
export function turnsOutOfSight(turns: readonly Turn[], first?: number): ReadonlySet<string> {
  const hidden = new Set(turns.map((turn) => turn.id));
  let characters = 0;
  for (const turn of first === undefined ? turns.toReversed() : turns.slice(first)) {
    if (characters > SCREEN_CHARACTERS) break;
    hidden.delete(turn.id);
    characters += turn.units.length * PIECE_CHARACTERS;
    for (const row of turn.rows) if (isBubbleMessage(row)) characters += row.content.length;
  }
  return hidden;
}

/** An agent's bubble stands in the rows before its first word comes. */
function isVisible(row: ChatMessage): boolean {
  if (row.kind === 'reasoning') return row.text.trim() !== '';
  if (!isBubbleMessage(row)) return true;
  return Boolean(row.content.trim() || row.error || row.interrupted || row.attachments?.length || row.historyImages);
}
