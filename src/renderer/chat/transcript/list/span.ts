/** The most units that are drawn at a time, however long the conversation is. */
export const MESSAGE_WINDOW_SIZE = 80;
/** So many fit into a frame beside all else. The window goes its way in such steps, well ahead of the reader. */
const UNITS_A_FRAME = 4;
/** What is drawn first: a screenful. */
const FIRST_UNITS = 8;

/** Units from `start` up to, but without, `end`. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

/** A window that shows the unit `first` and those after it at once; without `first`, the end. */
export function firstSpan(count: number, first = count): Span {
  const end = Math.min(count, first + FIRST_UNITS);
  return { start: Math.max(0, end - FIRST_UNITS), end };
}

/** The window one frame later, on its way to having the units in `sight` in its middle. The same when it is there. */
export function nextSpan(now: Span, sight: Span, count: number): Span {
  if (sight.start > now.end || sight.end < now.start) return sight;
  const size = Math.min(MESSAGE_WINDOW_SIZE, count);
  const wanted = Math.min(Math.max(0, (sight.start + sight.end - size) >> 1), count - size);
  const isNear = Math.abs(wanted - now.start) < UNITS_A_FRAME && wanted > 0 && wanted < count - size;
  if (now.end - now.start === size && (wanted === now.start || isNear)) return now;

  const toward = (from: number, to: number) => Math.min(Math.max(to, from - UNITS_A_FRAME), from + UNITS_A_FRAME);
  const start = Math.min(toward(now.start, wanted), sight.start);
  const end = Math.max(toward(now.end, wanted + size), sight.end);
  return start < now.start ? { start, end: Math.min(end, start + size) } : { start: Math.max(start, end - size), end };
}
