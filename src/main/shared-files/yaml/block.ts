/** Members come and go in a collection that is written line by line. */
import { beginsLine, column, lineEnd, lineStart } from './lines.ts';
import { isOld, type MemberPlan, type NewMember, type OldMember } from './members.ts';
import type { YamlNode } from './nodes.ts';
import { renderBlock, renderInline, renderKey } from './render.ts';
import { cut, insert, type Page, type Splice } from './splice.ts';

export function blockSplices(page: Page, collection: YamlNode, plan: MemberPlan): Splice[] {
  const { text } = page;
  const indent = column(text, collection.content);
  // The dash may stand on a line above its item.
  const startOf = (member: OldMember) => (collection.kind === 'sequence' ? member.node.from - 1 : member.start);
  let previous: OldMember | undefined;
  return plan.map((member, at) => {
    if (!isOld(member)) {
      const lines = memberLines(page, member, indent);
      if (previous) return insert(lineEnd(text, previous.node.end), lines);
      return insert(collection.content, lines.slice(indent) + ' '.repeat(indent));
    }
    previous = member;
    const [start, end] = [startOf(member), lineEnd(text, member.node.end)];
    if (member.stays) return cut(start, start);
    if (beginsLine(text, start)) return cut(lineStart(text, start), end);
    // The first member of a list item shares its line with the dash, which the next one takes over if it can.
    const next = plan[at + 1];
    const follows = next && isOld(next) && next.stays && lineStart(text, startOf(next)) === end;
    return follows ? cut(start, startOf(next)) : { start, end, source: page.newline };
  });
}

export function memberLines({ newline, oneLineTexts }: Page, { key, value }: NewMember, indent: number): string {
  if (!oneLineTexts) return renderBlock(key === undefined ? [value] : { [key]: value }, indent, newline);
  return `${' '.repeat(indent)}${key === undefined ? '-' : `${renderKey(key)}:`} ${renderInline(value)}${newline}`;
}
