import { fieldsOf } from '../../../shared/record.ts';
import { valueAt } from './document.ts';
import { atPath, type YamlNode, type YamlPath } from './nodes.ts';

/**
 * The scalar at the path as text, the way it is written: 010 stays "010". Nothing when the node is missing, null or no
 * scalar. A value that comes through an alias or a merge counts as well.
 */
export function scalarText(root: YamlNode | undefined, path: YamlPath): string | undefined {
  const node = atPath(root, path);
  if (node?.kind === 'scalar') return node.value === null ? undefined : node.text;
  const value = valueAt(root?.value, path);
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : undefined;
}

/** The paths of every key with this name, in the order of the document. */
export function pathsOfKey(value: unknown, name: string, path: YamlPath = []): YamlPath[] {
  if (Array.isArray(value)) return value.flatMap((item, index) => pathsOfKey(item, name, [...path, index]));
  return Object.entries(fieldsOf(value)).flatMap(([key, item]) => [
    ...(key === name ? [[...path, key]] : []),
    ...pathsOfKey(item, name, [...path, key]),
  ]);
}
