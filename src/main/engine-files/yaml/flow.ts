import { skipTrivia, type YamlNode } from './nodes.ts';
import { renderInline } from './render.ts';

/** Adds a field before the closing brace; a comma that stands there already is used. */
export function insertField(
  text: string,
  mapping: YamlNode,
  key: string | number,
  value: unknown,
  separator: string,
): string {
  const field = `${renderInline(String(key))}: ${renderInline(value)}`;
  const brace = mapping.end - 1;
  const last = mapping.children.at(-1);
  const head = text.slice(0, brace);
  if (!last) return head + field + text.slice(brace);
  const hasComma = text[skipTrivia(text, last.end, brace)] === ',';
  return head + (hasComma ? `${field},` : separator + field) + text.slice(brace);
}

/** Removes a field with one of the commas beside it; everything else between the braces stays. */
export function removeField(text: string, mapping: YamlNode, value: YamlNode): string {
  const { children } = mapping;
  const at = children.indexOf(value);
  const key = children[at - 1] as YamlNode;
  const comma = skipTrivia(text, value.end, children[at + 1]?.start ?? mapping.end - 1);
  if (text[comma] === ',') return text.slice(0, key.start) + text.slice(value.end, comma) + text.slice(comma + 1);
  if (children.length === 2) return text.slice(0, key.start) + text.slice(value.end);
  const before = at > 2 ? skipTrivia(text, (children[at - 2] as YamlNode).end, key.start) : -1;
  if (text[before] !== ',') throw new Error('流式映射分隔符无法确认');
  return text.slice(0, before) + text.slice(before + 1, key.start) + text.slice(value.end);
}
