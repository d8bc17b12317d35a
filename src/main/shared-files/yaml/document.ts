import { constructFromEvents, defineScalarTag, type Event, NOT_RESOLVED, YAML11_SCHEMA, YAMLException } from 'js-yaml';
import { isRecord } from '../../../shared/record.ts';
import { readEvents } from './events.ts';
import { staysWalkable } from './expansion.ts';
import { YamlFault } from './fault.ts';

const YES = ['yes', 'Yes', 'YES', 'true', 'True', 'TRUE', 'on', 'On', 'ON'];
const NO = ['no', 'No', 'NO', 'false', 'False', 'FALSE', 'off', 'Off', 'OFF'];

/** The engine reads its files as YAML 1.1, but takes "y" and "n" for texts. */
const engineSchema = YAML11_SCHEMA.withTags(
  defineScalarTag('tag:yaml.org,2002:bool', {
    implicit: true,
    resolve: (source) => (YES.includes(source) ? true : NO.includes(source) ? false : NOT_RESOLVED),
    identify: (value) => typeof value === 'boolean',
  }),
);

interface ParsedYaml {
  /** Null for a text without a document. */
  value: unknown;
  events: Event[];
}

export interface YamlReadOptions {
  /** The engine takes the last of several equal keys. For an edit they are an error: nobody can say which is meant. */
  repeatedKeys?: boolean;
}

/** Reads a text as the engine does. Throws a `YamlFault` for a text that it couldn't read either. */
export function parseYaml(text: string, { repeatedKeys = false }: YamlReadOptions = {}): ParsedYaml {
  try {
    const events = readEvents(text);
    if (!staysWalkable(text, events)) throw new YamlFault('yaml-unreadable');
    const documents = constructFromEvents(events, { source: text, schema: engineSchema, json: repeatedKeys });
    if (documents.length > 1) throw new YamlFault('yaml-unreadable');
    return { value: documents[0] ?? null, events };
  } catch (error) {
    throw error instanceof YAMLException ? faultOf(error, text) : error;
  }
}

function faultOf({ reason, mark }: YAMLException, text: string): YamlFault {
  const line = mark ? mark.line + 1 : undefined;
  if (!mark || reason !== 'duplicated mapping key') return new YamlFault('yaml-unreadable', { line });
  const key = /^["']?([^\n:"']*)/.exec(text.slice(mark.position))?.[1]?.trim();
  return new YamlFault('yaml-repeated-key', { line, key });
}

/** The value of one scalar event, apart from its document. */
export function scalarValue(text: string, events: Event[]): unknown {
  return constructFromEvents(events, { source: text, schema: engineSchema })[0];
}

/** A date is an object too, but no mapping. */
export function isMapping(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

/** Follows keys and indexes through a parsed document; nothing where the way ends early. */
export function valueAt(value: unknown, path: readonly (string | number)[]): unknown {
  let at = value;
  for (const key of path) {
    if (Array.isArray(at) ? typeof key !== 'number' : !isMapping(at) || !Object.hasOwn(at, key)) return undefined;
    at = (at as Record<string | number, unknown>)[key];
  }
  return at;
}
