import { isDeepStrictEqual } from 'node:util';
import { isMapping, parseYaml, valueAt } from './document.ts';
import type { YamlPath } from './nodes.ts';

/** The document that an edit is meant to give; an absent value removes the node. */
export function expectedDocument(before: unknown, path: YamlPath, value: unknown): unknown {
  const document = independentValues(before ?? {});
  const parent = valueAt(document, path.slice(0, -1));
  const key = path.at(-1) as string | number;
  if (Array.isArray(parent) && typeof key === 'number') {
    if (value === undefined) parent.splice(key, 1);
    else parent[key] = value;
  } else if (isMapping(parent)) {
    if (value === undefined) delete parent[key];
    else parent[key] = value;
  }
  return document;
}

export function readsAs(text: string, expected: unknown): boolean {
  try {
    return isDeepStrictEqual(parseYaml(text).value ?? {}, expected);
  } catch {
    // An edit that broke the syntax is no different from one that changed the wrong thing.
    return false;
  }
}

/** A deep copy in which a node reached through two aliases becomes two. */
export function independentValues(value: unknown, above: readonly unknown[] = []): unknown {
  if (above.includes(value)) throw new Error('不支持循环 YAML 别名');
  const inside = [...above, value];
  if (Array.isArray(value)) return value.map((item) => independentValues(item, inside));
  if (isMapping(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, independentValues(item, inside)]));
  }
  return typeof value === 'object' && value !== null ? structuredClone(value) : value;
}
