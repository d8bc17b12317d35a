import { constructFromEvents, defineScalarTag, type Event, NOT_RESOLVED, YAML11_SCHEMA } from 'js-yaml';
import { isRecord } from '../../../shared/record.ts';
import { readEvents } from './events.ts';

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

export interface ParsedYaml {
  /** Null for a text without a document. */
  value: unknown;
  events: Event[];
}

export interface YamlReadOptions {
  /** The engine takes the last of several equal keys. For an edit they are an error: nobody can say which is meant. */
  repeatedKeys?: boolean;
}

/** Reads a text as the engine does. Throws for a text that it couldn't read either. */
export function parseYaml(text: string, { repeatedKeys = false }: YamlReadOptions = {}): ParsedYaml {
  const events = readEvents(text);
  const documents = constructFromEvents(events, { source: text, schema: engineSchema, json: repeatedKeys });
  if (documents.length > 1) throw new Error('more than one YAML document');
  return { value: documents[0] ?? null, events };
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
