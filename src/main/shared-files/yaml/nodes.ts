import {
  CHOMPING_MODE,
  EVENT_ID,
  type Event,
  getScalarValue,
  type MappingEvent,
  type ScalarEvent,
  type SequenceEvent,
} from 'js-yaml';
import { parseYaml, scalarValue, valueAt, type YamlReadOptions } from './document.ts';
import { skipTrivia } from './lines.ts';

export type YamlPath = readonly (string | number)[];

/** A node with the exact bounds of its text, anchor and tag included. */
export interface YamlNode {
  /** An alias and a place where no value stands have no kind of their own. */
  kind?: 'scalar' | 'mapping' | 'sequence';
  /** Just after whatever introduces the node, as the colon of its key. */
  from: number;
  start: number;
  end: number;
  /** The first character after anchor and tag. */
  content: number;
  /** Written in brackets or braces. */
  flow: boolean;
  /** The parsed value; for an alias what it stands for. */
  value: unknown;
  /** The text of a scalar as written, without quotes and folding: 010 stays "010". */
  text?: string;
  /** Items of a sequence; of a mapping key, value, key, value, … */
  children: YamlNode[];
}

/** The root node, or nothing for a text without a document. Throws when the text doesn't parse. */
export function parseNodes(text: string, options?: YamlReadOptions): YamlNode | undefined {
  const { value, events } = parseYaml(text, options);
  return events.length > 0 ? new NodeReader(text, events).read(0, value) : undefined;
}

export function atPath(node: YamlNode | undefined, path: YamlPath): YamlNode | undefined {
  const [key, ...rest] = path;
  if (!node || key === undefined) return node;
  return atPath(childAt(node, key), rest);
}

/** Whether the mapping would have this field without writing it, through a merge (`<<: *base`). */
export function inherits(mapping: YamlNode | undefined, key: string | number): boolean {
  if (mapping?.kind !== 'mapping') return false;
  const merge = mapping.children.find((_, at) => at % 2 === 1 && mapping.children[at - 1]?.text === '<<');
  const bases = merge?.kind === 'sequence' ? merge.children : [merge];
  return bases.some((base) => valueAt(base?.value, [key]) !== undefined);
}

function childAt(node: YamlNode, key: string | number): YamlNode | undefined {
  if (node.kind === 'sequence') return typeof key === 'number' ? node.children[key] : undefined;
  if (node.kind !== 'mapping') return undefined;
  const at = node.children.findLastIndex((child, index) => index % 2 === 0 && child.value === key);
  return at < 0 ? undefined : node.children[at + 1];
}

/** Walks the reader's events beside the parsed value, and gives each node its bounds. */
class NodeReader {
  private readonly text: string;
  private readonly events: Event[];
  private readonly anchors = new Map<string, unknown>();
  private next = 1;

  constructor(text: string, events: Event[]) {
    this.text = text;
    this.events = events;
  }

  read(from: number, value: unknown): YamlNode {
    const event = this.events[this.next++] as Event;
    const anchor =
      'anchorStart' in event && event.anchorStart >= 0 ? this.text.slice(event.anchorStart, event.anchorEnd) : '';
    if (anchor && event.type !== EVENT_ID.ALIAS) this.anchors.set(anchor, value);
    switch (event.type) {
      case EVENT_ID.SCALAR:
        return this.scalar(event, from, value);
      case EVENT_ID.ALIAS:
        return {
          from,
          ...span(event.anchorStart - 1, event.anchorEnd),
          flow: false,
          value: this.anchors.get(anchor) ?? value,
          children: [],
        };
      case EVENT_ID.SEQUENCE:
      case EVENT_ID.MAPPING:
        return this.collection(event, from, value);
      default:
        throw new Error('unexpected YAML event');
    }
  }

  private scalar(event: ScalarEvent, from: number, value: unknown): YamlNode {
    const { text } = this;
    const marks = [event.anchorEnd, event.tagEnd].filter((end) => end >= 0);
    const written = event.valueStart >= 0;
    let start = Math.max(from, ...marks);
    let end = start;
    if (written) {
      start = skipTrivia(text, start);
      const isBlock = text[start] === '|' || text[start] === '>';
      const quote = /["']/.test(text[start] as string) ? 1 : 0;
      end = event.valueEnd + quote;
      // The blank lines that "keep" asks for belong to the value; the last line break ends its line.
      if (isBlock && event.chomping === CHOMPING_MODE.KEEP) end = Math.max(event.valueStart - 1, end - 1);
      else if (isBlock) end = start + text.slice(start, end).trimEnd().length;
    }
    return {
      kind: written ? 'scalar' : undefined,
      from,
      ...span(start, end, event),
      flow: false,
      value,
      text: written ? getScalarValue(text, event) : undefined,
      children: [],
    };
  }

  private collection(event: SequenceEvent | MappingEvent, from: number, value: unknown): YamlNode {
    const { text } = this;
    const isMapping = event.type === EVENT_ID.MAPPING;
    const flow = text[event.start] === (isMapping ? '{' : '[');
    const children: YamlNode[] = [];
    let at = flow ? event.start + 1 : event.start;
    while ((this.events[this.next] as Event).type !== EVENT_ID.POP) {
      if (isMapping) {
        const key = this.read(after(text, at, flow ? ',?' : '?'), this.keyValue());
        const item = this.read(after(text, key.end, ':'), childValue(value, key.value));
        children.push(key, item);
        at = item.end;
      } else {
        const item = this.read(after(text, at, flow ? ',' : '-'), childValue(value, children.length));
        children.push(item);
        at = item.end;
      }
    }
    this.next += 1;
    const end = flow ? after(text, after(text, at, ','), isMapping ? '}' : ']') : at;
    const kind = isMapping ? 'mapping' : 'sequence';
    return { kind, from, ...span(event.start, end, event), flow, value, children };
  }

  private keyValue(): unknown {
    const [document, key] = [this.events[0] as Event, this.events[this.next] as Event];
    return key.type === EVENT_ID.SCALAR ? scalarValue(this.text, [document, key, { type: EVENT_ID.POP }]) : undefined;
  }
}

function span(content: number, end: number, properties?: { anchorStart: number; tagStart: number }) {
  const marks = properties ? [properties.anchorStart - 1, properties.tagStart].filter((start) => start >= 0) : [];
  return { start: Math.min(content, ...marks), end, content };
}

/** The place after these marks where they stand next, each at most once; else the place itself. */
function after(text: string, from: number, marks: string): number {
  let at = from;
  for (const mark of marks) {
    const next = skipTrivia(text, at);
    // "?key" is a plain key, "? key" an announced one.
    if (text[next] === mark && (mark !== '?' || /\s/.test(text[next + 1] ?? ''))) at = next + 1;
  }
  return at;
}

function childValue(value: unknown, key: unknown): unknown {
  if (typeof value !== 'object' || value === null) return undefined;
  return (value as Record<string, unknown>)[String(key)];
}
