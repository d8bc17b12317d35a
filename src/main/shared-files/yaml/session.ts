import { isDeepStrictEqual } from 'node:util';
import { isMapping, parseYaml, valueAt } from './document.ts';
import { lineNumber, YamlFault } from './fault.ts';
import { atPath, inherits, parseNodes, type YamlNode, type YamlPath } from './nodes.ts';
import { newlineOf } from './render.ts';
import { rewrite } from './rewrite.ts';
import { scalarText } from './scalars.ts';

/** A list of keys and indexes, or a text that is cut at its dots. A key with a dot in it needs the list. */
type SettingPath = YamlPath | string;

/** Any number of changes to one YAML text, which is parsed once and proved once. All refusals are `YamlFault`s. */
export interface YamlSession {
  /** A copy of the value, changes so far included; one that comes through an alias or a merge counts. */
  get(path: SettingPath): unknown;
  /** The scalar as text, the way it is written: 010 stays "010". Nothing for null, a mapping or a list. */
  getText(path: SettingPath): string | undefined;
  /** Makes the parents that are missing. A mapping or list is changed by its members; `undefined` removes. */
  set(path: SettingPath, value: unknown): void;
  /** What a mapping inherits can't be taken out of it, so it is overruled by null. */
  remove(path: SettingPath): void;
  /** Whether the text as it came has this collection in brackets or braces. */
  isInline(path: SettingPath): boolean;
  /** The text with the changes and every other character as it was, read back as exactly the document that was meant. */
  text(): string;
}

export function openYaml(source: string): YamlSession {
  // With an end to its last line, no edit needs a case of its own for that line.
  const lacksEnd = source.trim() !== '' && !source.endsWith('\n');
  const text = lacksEnd ? source + newlineOf(source) : source;
  const root = parseNodes(text);
  const before = root?.value ?? {};
  const wanted = independentValues(before);
  const changed: YamlPath[] = [];

  function set(at: SettingPath, given: unknown): void {
    const path = pathOf(at);
    if (path.length === 0 || path.some((key) => ['__proto__', 'constructor', 'prototype'].includes(String(key)))) {
      throw new YamlFault('yaml-bad-path');
    }
    const isInherited = inherits(atPath(root, path.slice(0, -1)), path.at(-1) as string | number);
    const value = given === undefined && isInherited ? null : given;
    if (isDeepStrictEqual(valueAt(wanted, path), value)) return;
    if (leadsThroughAlias(root, path) || !put(wanted, path, independentValues(value))) {
      throw faultAt('yaml-no-container', path);
    }
    changed.push(path);
  }

  function faultAt(code: YamlFault['code'], path: YamlPath): YamlFault {
    const nearest = path.map((_, depth) => atPath(root, path.slice(0, depth + 1))).findLast(Boolean);
    return new YamlFault(code, { key: path.join('.'), line: nearest && lineNumber(text, nearest.from) });
  }

  return {
    get: (path) => independentValues(valueAt(wanted, pathOf(path))),
    getText(at) {
      const path = pathOf(at);
      const value = valueAt(wanted, path);
      if (isDeepStrictEqual(value, valueAt(before, path))) return scalarText(root, path);
      return value === undefined || typeof value === 'object' ? undefined : String(value);
    },
    set,
    remove: (path) => set(path, undefined),
    isInline: (path) => atPath(root, pathOf(path))?.flow ?? false,
    text() {
      if (isDeepStrictEqual(before, wanted)) return source;
      // An indented comment below would get into a text of several lines, so such a text may have to stand on one.
      for (const oneLineTexts of [false, true]) {
        const whole = rewrite({ text, newline: newlineOf(text), oneLineTexts }, root, wanted);
        const edited = lacksEnd ? whole.replace(/\r?\n$/, '') : whole;
        if (readsAs(edited, wanted)) return edited;
      }
      throw faultAt('yaml-unverified', changed[0] ?? []);
    },
  };
}

/** One change alone: sets or, without a value, removes the node at the path. */
export function editYamlNode(text: string, path: YamlPath, value: unknown): string {
  const session = openYaml(text);
  session.set(path, value);
  return session.text();
}

function pathOf(path: SettingPath): YamlPath {
  return typeof path === 'string' ? path.split('.').filter(Boolean) : path;
}

/** A field of an alias can't change without either the original changing too, or the two being parted. */
function leadsThroughAlias(root: YamlNode | undefined, path: YamlPath): boolean {
  return path.some((_, depth) => {
    const node = atPath(root, path.slice(0, depth));
    return node !== undefined && node.kind === undefined && node.value !== null && node.start < node.end;
  });
}

/** False when the path leads through something that holds no such member; nothing has changed then. */
function put(holder: unknown, path: YamlPath, value: unknown): boolean {
  const [key, ...rest] = path as [string | number, ...YamlPath];
  const fits = Array.isArray(holder) ? typeof key === 'number' && key <= holder.length : isMapping(holder);
  if (!fits) return false;
  const members = holder as Record<string | number, unknown>;
  if (rest.length > 0) {
    const inner = valueAt(holder, [key]) ?? (typeof rest[0] === 'number' ? [] : {});
    if (!put(inner, rest, value)) return false;
    members[key] = inner;
  } else if (value !== undefined) members[key] = value;
  else if (Array.isArray(holder)) holder.splice(key as number, 1);
  else delete members[key];
  return true;
}

function readsAs(text: string, expected: unknown): boolean {
  try {
    return isDeepStrictEqual(parseYaml(text).value ?? {}, expected);
  } catch {
    // An edit that broke the syntax is no different from one that changed the wrong thing.
    return false;
  }
}

/** A deep copy in which a node reached through two aliases becomes two. Fields without a value are left out. */
function independentValues(value: unknown, above: readonly unknown[] = []): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (above.includes(value)) throw new YamlFault('yaml-unverified');
  const inside = [...above, value];
  if (Array.isArray(value)) return value.map((item) => independentValues(item, inside));
  if (!isMapping(value)) return structuredClone(value);
  const fields = Object.entries(value).filter(([, item]) => item !== undefined);
  return Object.fromEntries(fields.map(([key, item]) => [key, independentValues(item, inside)]));
}
