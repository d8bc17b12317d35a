/** Finds the smallest changes that make a text hold another document. The caller proves the result. */
import { isDeepStrictEqual } from 'node:util';
import { blockSplices, memberLines } from './block.ts';
import { isMapping } from './document.ts';
import { flowSplices } from './flow.ts';
import { column, lineEnd, lineStart } from './lines.ts';
import { restyledText } from './long-text.ts';
import { isOld, type MemberPlan, type NewMember, planFields, planItems } from './members.ts';
import type { YamlNode } from './nodes.ts';
import { renderInline } from './render.ts';
import { applySplices, cut, insert, type Page, type Splice } from './splice.ts';

export function rewrite(page: Page, root: YamlNode | undefined, wanted: unknown): string {
  if (root && root.value !== null) return applySplices(page.text, changes(page, root, wanted));
  const head = root ? applySplices(page.text, [cut(root.start, root.end)]) : page.text;
  return head + linesOf(page, wanted, 0);
}

function changes(page: Page, node: YamlNode, wanted: unknown, parent?: YamlNode): Splice[] {
  if (isDeepStrictEqual(node.value, wanted)) return [];
  const plan = memberPlan(node, wanted, parent);
  if (!plan) return replacement(page, node, wanted, parent);
  const inner = plan.filter(isOld).flatMap((it) => (it.stays ? changes(page, it.node, it.wanted, node) : []));
  return [...inner, ...(node.flow ? flowSplices(page.text, plan) : blockSplices(page, node, plan))];
}

/** Nothing when the node has to be written anew as a whole. */
function memberPlan(node: YamlNode, wanted: unknown, parent?: YamlNode): MemberPlan | undefined {
  // "[a: 1]" holds a mapping without braces, which has no room for a second field.
  if (parent?.flow && !node.flow) return undefined;
  let plan: MemberPlan;
  if (node.kind === 'mapping' && isMapping(node.value) && isMapping(wanted)) plan = planFields(node, wanted);
  else if (node.kind === 'sequence' && Array.isArray(wanted)) plan = planItems(node, wanted);
  else return undefined;
  const keepsAny = plan.some((member) => isOld(member) && member.stays);
  return keepsAny || (!node.flow && (!parent || membersOf(wanted).length > 0)) ? plan : undefined;
}

function replacement(page: Page, node: YamlNode, wanted: unknown, parent?: YamlNode): Splice[] {
  if (!parent || parent.flow) {
    const kept = typeof wanted === 'string' && /["']/.test(page.text[node.content] ?? '');
    const restyled = kept && !page.oneLineTexts ? restyledText(page, node, wanted, 0) : undefined;
    return inPlace(page, node, restyled ?? renderInline(wanted));
  }
  const indent = column(page.text, parent.content);
  if (parent.kind === 'mapping' && goesBelowKey(node, wanted)) {
    const lines = linesOf(page, wanted, indent + 2);
    return [...inPlace(page, node, ''), insert(lineEnd(page.text, node.end), lines)];
  }
  // A header whose block goes stays as a bare key.
  if (wanted === null && node.kind !== 'scalar') return inPlace(page, node, '');
  const restyled =
    typeof wanted === 'string' && !page.oneLineTexts ? restyledText(page, node, wanted, indent) : undefined;
  return inPlace(page, node, restyled ?? renderInline(wanted));
}

/** Brackets that the user wrote stay, unless they are empty and a list or a whole tree is to go in. */
function goesBelowKey(node: YamlNode, wanted: unknown): boolean {
  const members = membersOf(wanted);
  if (members.length === 0) return false;
  if (!node.flow) return true;
  return node.children.length === 0 && (Array.isArray(wanted) || members.some((it) => membersOf(it.value).length > 0));
}

function inPlace({ text, newline }: Page, node: YamlNode, source: string): Splice[] {
  const firstLine = lineStart(text, node.start);
  const isBlock = !node.flow && (node.kind === 'mapping' || node.kind === 'sequence');
  // What stands below its key goes away with its lines; the comments above them stay.
  if (firstLine > node.from && (isBlock || source === '')) {
    return [insert(node.from, source && ` ${source}`), cut(firstLine, lineEnd(text, node.end))];
  }
  if (source === '') return [cut(node.from, node.end)];
  const gap = node.start === node.from && text[node.from - 1] !== '[' ? ' ' : '';
  // The comment beside the "|" of a text would go with it.
  const header = node.kind === 'scalar' && /^[|>][-+\d]*([ \t]+#[^\r\n]*)/.exec(text.slice(node.content, node.end));
  const comment = header && !source.includes(newline) ? header[1] : '';
  return [{ start: node.start, end: node.end, source: gap + source + comment }];
}

function membersOf(value: unknown): NewMember[] {
  if (Array.isArray(value)) return value.map((item) => ({ value: item }));
  return isMapping(value) ? Object.entries(value).map(([key, item]) => ({ key, value: item })) : [];
}

function linesOf(page: Page, value: unknown, indent: number): string {
  return membersOf(value)
    .map((member) => memberLines(page, member, indent))
    .join('');
}
