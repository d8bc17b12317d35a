import { isDeepStrictEqual } from 'node:util';
import { blockSplices } from './block.ts';
import { parseYaml } from './document.ts';
import { flowSplices } from './flow.ts';
import type { OldMember } from './members.ts';
import { parseNodes, type YamlNode } from './nodes.ts';
import { newlineOf } from './render.ts';
import { applySplices, type Page, type Splice } from './splice.ts';

/**
 * The text without the keys that a later one of the same mapping overrules, and all else as it was written. Undefined
 * when they can't be taken out alone, as where an alias needs one of them. Throws when the text doesn't parse.
 */
export function withoutRepeatedKeys(source: string): string | undefined {
  const newline = newlineOf(source);
  const text = source.endsWith('\n') ? source : source + newline;
  const root = parseNodes(text, { repeatedKeys: true });
  const splices = root ? repetitions({ text, newline, oneLineTexts: false }, root) : [];
  if (splices.length === 0) return source;
  const edited = applySplices(text, splices);
  try {
    return isDeepStrictEqual(parseYaml(edited).value, root?.value) ? edited : undefined;
  } catch {
    return undefined;
  }
}

function repetitions(page: Page, node: YamlNode): Splice[] {
  if (node.kind !== 'mapping') return node.children.flatMap((child) => repetitions(page, child));
  const keys = node.children.filter((_, at) => at % 2 === 0);
  const nameOf = (key: YamlNode, at: number) => (key.kind === 'scalar' && key.text !== '<<' ? String(key.value) : at);
  const last = new Map(keys.map((key, at) => [nameOf(key, at), at]));
  const plan = keys.map((key, at): OldMember => {
    const value = node.children[at * 2 + 1] as YamlNode;
    return { start: key.start, node: value, stays: last.get(nameOf(key, at)) === at, wanted: value.value };
  });
  const inner = plan.flatMap((member) => (member.stays ? repetitions(page, member.node) : []));
  if (plan.every(({ stays }) => stays)) return inner;
  return [...inner, ...(node.flow ? flowSplices(page.text, plan) : blockSplices(page, node, plan))];
}
