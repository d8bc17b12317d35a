import { type Event, parseEvents, YAMLException } from 'js-yaml';

/** Wider than anybody indents a key. */
const MARGIN = ' '.repeat(256);

/** Lines that get a margin, by number; the last one may have no end yet. */
interface Stretch {
  from: number;
  to: number;
}

/**
 * The reader's events for a text. Inside brackets and quotes the engine lets a line begin anywhere, as people write the
 * closing bracket below its key; js-yaml wants such lines indented. They get a margin here, where it means nothing, and
 * the events are given back with their places in the text as it is.
 */
export function readEvents(text: string): Event[] {
  const stretches: Stretch[] = [];
  for (;;) {
    const { padded, margins } = withMargins(text, stretches);
    try {
      const events = parseEvents(padded, {});
      return margins.length === 0 ? events : events.map((event) => withoutMargins(event, margins));
    } catch (error) {
      if (!(error instanceof YAMLException && error.mark && widen(stretches, error.reason, error.mark.line)))
        throw error;
    }
  }
}

/**
 * A stretch begins where indentation is missed, and ends before the first line that complains of the margin: the line
 * behind the closing bracket or quote always does. False when the error is another one.
 */
function widen(stretches: Stretch[], reason: string, line: number): boolean {
  const last = stretches.at(-1);
  if (last?.to === Number.POSITIVE_INFINITY) {
    last.to = line;
    return line > last.from;
  }
  if (reason !== 'deficient indentation') return false;
  stretches.push({ from: line, to: Number.POSITIVE_INFINITY });
  return true;
}

function withMargins(text: string, stretches: readonly Stretch[]): { padded: string; margins: number[] } {
  const margins: number[] = [];
  if (stretches.length === 0) return { padded: text, margins };
  let padded = '';
  for (const [number, line] of text.split(/(?<=\n|\r(?!\n))/).entries()) {
    if (stretches.some(({ from, to }) => number >= from && number < to)) {
      margins.push(padded.length);
      padded += MARGIN;
    }
    padded += line;
  }
  return { padded, margins };
}

function withoutMargins(event: Event, margins: readonly number[]): Event {
  const place = (at: number) => at - MARGIN.length * margins.filter((start) => start < at).length;
  const fields = Object.entries(event).map(([name, value]) =>
    typeof value === 'number' && /start$|end$/i.test(name) ? [name, place(value)] : [name, value],
  );
  return Object.fromEntries(fields) as Event;
}
