import { delegationPanels, reachesBack } from '../../delegation/index.ts';
import {
  type ChatMessage,
  isAside,
  isBubbleMessage,
  type ToolCallMessage,
  type ToolResultMessage,
} from '../../rows/index.ts';

export type ToolRow = ToolCallMessage | ToolResultMessage;

/** What is drawn as one piece: a row, all tool rows that follow each other, or the rows of delegated tasks. */
export type TimelineUnit = { readonly id: string } & (
  | { readonly kind: 'message'; readonly msg: Exclude<ChatMessage, ToolRow> }
  | { readonly kind: 'tool_group'; readonly turnScope: string; readonly items: readonly ToolRow[] }
  | { readonly kind: 'delegation'; readonly items: readonly ChatMessage[] }
);

export interface Timeline {
  readonly rows: readonly ChatMessage[];
  readonly showsReasoning: boolean;
  readonly units: readonly TimelineUnit[];
  /** Where the last turn begins, among the rows and among the units. */
  readonly lastTurn: { readonly row: number; readonly unit: number };
}

export const isFromUser = (unit: TimelineUnit | undefined) => unit?.kind === 'message' && unit.msg.role === 'user';

const isOfTurn = (unit: TimelineUnit) => unit.kind !== 'message' || !isAside(unit.msg);

/** The unit at which a running turn goes on: what is asked aside stands below it. */
export const growingUnit = (units: readonly TimelineUnit[]): TimelineUnit | undefined => units.findLast(isOfTurn);

/** What shows whether an answer goes on: a question that has none yet, aside or not, else the turn's own units. */
export function runningUnits(units: readonly TimelineUnit[]): readonly TimelineUnit[] {
  if (isFromUser(units.at(-1))) return units.slice(-1);
  const own = units.slice(0, units.findLastIndex(isOfTurn) + 1);
  return own.slice(Math.max(own.findLastIndex(isFromUser), 0));
}

export const holdsRow = (unit: TimelineUnit, rowId: string) =>
  unit.kind === 'message'
    ? unit.msg.id === rowId
    : unit.items.some((row) => row.id === rowId && row.kind !== undefined);

/**
 * Lays the rows out as units. What didn't change since `before` keeps its identity, so that a streamed word redraws
 * nothing but its own row; and as long as only the last turn changes, only that is read.
 */
export function timelineUnits(rows: readonly ChatMessage[], showsReasoning: boolean, before?: Timeline): Timeline {
  const grown = before?.showsReasoning === showsReasoning && withFront(before, rows);
  if (grown) return grown;
  const isResumable =
    before?.showsReasoning === showsReasoning &&
    beginAlike(before.rows, rows, before.lastTurn.row + 1) &&
    !rows.slice(before.lastTurn.row).some(reachesBack);
  let lastTurn = isResumable ? before.lastTurn : { row: 0, unit: 0 };
  const units = before?.units.slice(0, lastTurn.unit) ?? [];
  const kept = units.length;

  let turnScope = 'legacy';
  let items: ToolRow[] | undefined;
  const from = lastTurn.row;
  const unread = rows.slice(from);
  const { panels, inPanels } = delegationPanels(unread);
  for (const [offset, row] of unread.entries()) {
    const panel = panels.get(row);
    if (panel) {
      units.push({ kind: 'delegation', id: `delegation:${row.id}`, items: panel });
      items = undefined;
    }
    if (inPanels.has(row)) continue;
    if (row.kind === 'tool_call' || row.kind === 'tool_result') {
      if (!items) {
        items = [];
        units.push({ kind: 'tool_group', id: `group:${row.id}`, turnScope, items });
      }
      items.push(row);
    } else if (isVisible(row, showsReasoning)) {
      if (row.role === 'user') {
        turnScope = row.id;
        lastTurn = { row: from + offset, unit: units.length };
      }
      units.push({ kind: 'message', id: `message:${row.id}`, msg: row });
      items = undefined;
    }
  }

  const known = new Map(before?.units.slice(kept).map((unit) => [unit.id, unit]));
  for (const [offset, unit] of units.slice(kept).entries()) {
    const old = known.get(unit.id);
    if (old && isSameUnit(old, unit)) units[kept + offset] = old;
  }
  return { rows, showsReasoning, units, lastTurn };
}

/** The timeline when whole turns were put in front and nothing else has changed; then only those are read. */
function withFront(before: Timeline, rows: readonly ChatMessage[]): Timeline | undefined {
  const added = rows.length - before.rows.length;
  if (added <= 0 || !isFromUser(before.units[0]) || before.rows.some((row, index) => row !== rows[added + index])) {
    return undefined;
  }
  const front = timelineUnits(rows.slice(0, added), before.showsReasoning).units;
  if (front.some((unit) => unit.kind === 'delegation')) return undefined; // Its results may stand in a later turn.
  const lastTurn = { row: before.lastTurn.row + added, unit: before.lastTurn.unit + front.length };
  return { ...before, rows, units: front.concat(before.units), lastTurn };
}

function beginAlike(one: readonly ChatMessage[], other: readonly ChatMessage[], length: number): boolean {
  for (let index = 0; index < length; index++) if (one[index] !== other[index]) return false;
  return true;
}

function isSameUnit(one: TimelineUnit, other: TimelineUnit): boolean {
  if (one.kind === 'message') return other.kind === 'message' && one.msg === other.msg;
  if (other.kind === 'message' || other.kind !== one.kind) return false;
  if (one.kind === 'tool_group' && other.kind === 'tool_group' && one.turnScope !== other.turnScope) return false;
  return beginAlike(one.items, other.items, Math.max(one.items.length, other.items.length));
}

/** An agent's bubble stands in the rows before its first word comes. */
function isVisible(row: ChatMessage, showsReasoning: boolean): boolean {
  if (row.kind === 'reasoning') return showsReasoning && /\S/.test(row.text);
  if (!isBubbleMessage(row)) return true;
  if (row.error || row.interrupted || row.imageCountRecovery || row.historyImages?.count) return true;
  return /\S/.test(row.content) || (row.attachments?.some((one) => one.kind !== 'image' || one.dataUrl) ?? false);
}
