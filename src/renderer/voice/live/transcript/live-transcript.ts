/** Makes rows of a call's timed scraps of text, and cuts an interrupted reply back to what was heard of it. */
import { ifText } from '../../../../shared/record.ts';
import type { BubbleMessage } from '../../../conversation/index.ts';
import type { CallEvent } from '../peer/protocol.ts';
import { leading, type SpokenRows, unlessSame, voiceRow } from './rows.ts';

/** After this long a row is closed. A reply to a question may pause as long. */
const IDLE_MS = 4000;
/**
 * Holds for the user's rows and for agent speech that no question precedes; replies to a question
 * get IDLE_MS instead.
 */
const JOINING_GAP_MS = 1350;

type Role = BubbleMessage['role'];

interface Part {
  start: number;
  end: number;
  text: string;
  outputId?: string;
  itemId?: string;
}

/** One row in the making. Times are milliseconds of the call. */
interface Slot {
  parts: Part[];
  start: number;
  end: number;
  lastUpdate: number;
  done: boolean;
  /** When the user's first real word in it began. */
  questionStart?: number;
  row: BubbleMessage;
}

const ROLES: Record<string, Role> = {
  'session.input_transcript.delta': 'user',
  'session.output_transcript.delta': 'agent',
};
const INTERRUPTIONS = ['output_audio_buffer.cleared', 'conversation.item.truncated'];

const idOf = (value: unknown) => ifText(value) || undefined;
const isTime = (value: unknown): value is number => Number.isFinite(value);
/**
 * Punctuation and spaces alone don't count: "..." fails, "ok" passes.
 */
const isLexical = ({ text }: Part) => /[^\p{P}\s]/u.test(text);
const idsOf = (parts: Part[]) =>
  parts.flatMap(({ outputId, itemId }) => [outputId, itemId].filter((id) => id !== undefined));
const textOf = (parts: Part[]) => parts.map(({ text }) => text).join('');

/** Each operation answers the rows that are closed, from the first on; `preview` answers all. */
export function createLiveTranscript() {
  const uuid = crypto.randomUUID();
  const created = Date.now();
  const slots: Slot[] = [];
  const seen = new Set<string>();
  const cutIds = new Set<string>();
  // Marks cut replies that carry no ids by the question they answer; undefined stands for speech
  // before any question.
  const cutQuestions = new Set<number | undefined>();
  let playedThrough: number | undefined;
  let closedRows: SpokenRows = [];
  let clock = 0;
  let ended = false;

  const inOrder = () => slots.toSorted((a, b) => a.start - b.start);

  /** The question that something said at this time answers. */
  function questionAt(time: number): number | undefined {
    const starts = slots.flatMap(({ questionStart: start }) => (start !== undefined && start <= time ? [start] : []));
    return starts.length > 0 ? Math.max(...starts) : undefined;
  }

  // A scrap joins an open row of the same role that is near enough in time and doesn't differ in
  // output or question. With a gap of 1350, a row ending at 2000 takes a scrap starting at 3350
  // but not one at 3351.
  function joins(slot: Slot, role: Role, part: Part): boolean {
    if (slot.done || slot.row.role !== role) return false;
    const outputId = slot.parts[0]?.outputId;
    if (part.outputId && outputId && part.outputId !== outputId) return false;
    const question = role === 'agent' ? questionAt(part.start) : undefined;
    if (role === 'agent' && question !== questionAt(slot.start)) return false;
    const gap = question === undefined ? JOINING_GAP_MS : IDLE_MS;
    if (part.start > slot.end + gap || part.end < slot.start - gap) return false;
    // The other side's row splits this one if it lies between the row and the scrap. For a real
    // user word it is enough that it ended after the row did, so a reply that overlapped the row's
    // end splits too.
    const isBetween = (other: Slot) =>
      other.end <= part.start &&
      (other.start >= slot.end || (role === 'user' && isLexical(part) && other.end > slot.end));
    return !slots.some((other) => other.row.role !== role && isBetween(other));
  }

  function add(role: Role, part: Part): void {
    let slot = slots.findLast((it) => joins(it, role, part));
    if (!slot) {
      const row = voiceRow(`voice-${role}-${uuid}-${slots.length + 1}`, role, created);
      slot = { parts: [], start: part.start, end: part.end, lastUpdate: part.end, done: false, row };
      slots.push(slot);
    }
    slot.parts = [...slot.parts, part].sort((a, b) => a.start - b.start || a.end - b.end);
    slot.start = Math.min(slot.start, part.start);
    slot.end = Math.max(slot.end, part.end);
    // For the agent the call's clock counts too: text that arrives long after its own times would
    // otherwise have its row closed at the next advance.
    slot.lastUpdate = Math.max(slot.lastUpdate, slot.end, role === 'agent' ? clock : 0);
    if (role === 'user' && isLexical(part)) slot.questionStart = Math.min(slot.questionStart ?? part.start, part.start);
    // A new object for each change, not an edit in place: the keeper recognises the rows it has
    // saved by identity.
    slot.row = { ...slot.row, content: textOf(slot.parts), timestamp: created + slot.start };
  }

  function take(role: Role, event: CallEvent, observed = 0): void {
    const { delta: text, start_ms: start, end_ms: end, event_id: eventId } = event;
    if (typeof text !== 'string' || !text || !isTime(start) || !isTime(end) || end < start) return;
    if (typeof eventId === 'string' && seen.has(eventId)) return;
    if (typeof eventId === 'string') seen.add(eventId);
    clock = Math.max(clock, observed);
    const itemId = idOf(event.item_id);
    const part = { start, end, text, itemId, outputId: idOf(event.response_id) ?? itemId };
    // What still trickles in of a cut reply is dropped. Where only the question marks the cut,
    // agent text is taken again once it starts after a newer question.
    const isCut = idsOf([part]).some((id) => cutIds.has(id)) || cutQuestions.has(questionAt(start));
    if (role === 'user' || !isCut) add(role, part);
  }

  function interrupt({ response_id, item_id, audio_end_ms: heardMs }: CallEvent): void {
    const key = idOf(response_id) ?? idOf(item_id);
    // Kept even if no row matches, so text of that reply arriving later is dropped as well.
    if (key) cutIds.add(key);
    const open = slots.filter(({ done, row }) => !done && row.role === 'agent');
    // The sole open reply may stand in for a match, but only if the event or the row has no id;
    // two known, different ids don't match.
    const only = open.length === 1 ? open.find(({ parts }) => !key || idsOf(parts).length === 0) : undefined;
    const target = open.findLast(({ parts }) => key && idsOf(parts).includes(key)) ?? only;
    if (!target) return;

    const ids = idsOf(target.parts);
    for (const id of ids) cutIds.add(id);
    if (ids.length === 0) cutQuestions.add(questionAt(target.start));
    const played =
      playedThrough !== undefined && playedThrough >= target.start ? playedThrough : Number.POSITIVE_INFINITY;
    // A row from 2000 with 1500 ms heard is cut at 3500: a scrap ending at 3400 stays, one from
    // 3400 to 3600 goes whole. Without a heard time the played mark decides, and if that hasn't
    // reached the row nothing is removed.
    const cutOff = isTime(heardMs) && heardMs >= 0 ? target.start + heardMs : played;
    target.parts = target.parts.filter(({ end }) => end <= cutOff);
    target.row = { ...target.row, content: textOf(target.parts), interrupted: true };
    target.done = true;
  }

  // A row that is done but starts after an open one waits, so rows are handed on in order of
  // speaking.
  function collect(): SpokenRows {
    closedRows = unlessSame(
      leading(inOrder(), ({ done }) => done).map(({ row }) => row),
      closedRows,
    );
    return closedRows;
  }

  return {
    preview: (): SpokenRows => inOrder().map(({ row }) => row),
    accept(event: CallEvent, observed?: number): SpokenRows {
      if (ended) return closedRows;
      // Own keys only, or a type such as "toString" would find an inherited function.
      const role = Object.hasOwn(ROLES, event.type) && ROLES[event.type];
      if (role) take(role, event, observed);
      else if (INTERRUPTIONS.includes(event.type)) interrupt(event);
      return collect();
    },
    /** This stretch of the call has left the speakers. */
    played(from: number, to: number): void {
      if (isTime(from) && isTime(to) && to > from) playedThrough = Math.max(playedThrough ?? 0, to);
    },
    advance(time: number): SpokenRows {
      clock = Math.max(clock, time);
      // Once done stays done. A row last updated at 6000 is still open at 10000 and closed at
      // 10001.
      for (const slot of slots) slot.done ||= clock - slot.lastUpdate > IDLE_MS;
      return collect();
    },
    finish(): SpokenRows {
      ended = true;
      for (const slot of slots) slot.done = true;
      return collect();
    },
  };
}
