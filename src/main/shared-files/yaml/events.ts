import { type Event, parseEvents, YAMLException } from 'js-yaml';
import { enclosedLines } from './enclosed-lines.ts';

/** Wider than anybody indents a key. */
const MARGIN = ' '.repeat(256);

/**
 * The reader's events for a text. Inside brackets and quotes the engine lets a line begin anywhere, as people write the
 * closing bracket below its key; js-yaml wants such lines indented. They get a margin here, where it means nothing, and
 * the events are given back with their places in the text as it is.
 */
export function readEvents(text: string): Event[] {
  try {
    return parseEvents(text, {});
  } catch (error) {
    if (!(error instanceof YAMLException && error.reason === 'deficient indentation')) throw error;
  }
  const starts = enclosedLines(text);
  const padded = [0, ...starts].map((start, index) => text.slice(start, starts[index])).join(MARGIN);
  const margins = starts.map((start, index) => start + index * MARGIN.length);
  return parseEvents(padded, {}).map((event) => withoutMargins(event, margins));
}

function withoutMargins(event: Event, margins: readonly number[]): Event {
  const fields = Object.entries(event).map(([name, value]) =>
    typeof value === 'number' && /start$|end$/i.test(name)
      ? [name, value - MARGIN.length * countBelow(margins, value)]
      : [name, value],
  );
  return Object.fromEntries(fields) as Event;
}

function countBelow(ascending: readonly number[], limit: number): number {
  let [low, high] = [0, ascending.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((ascending[middle] as number) < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}
