/** Members come and go in a collection in brackets or braces. */
import { beginsLine, lineEnd, lineStart, skipTrivia } from './lines.ts';
import { isOld, type MemberPlan, type NewMember, type OldMember } from './members.ts';
import { renderInline, renderKey } from './render.ts';
import { cut, insert, type Splice } from './splice.ts';

/** At least one member stays. */
export function flowSplices(text: string, plan: MemberPlan): Splice[] {
  // Old members keep their text order in the plan, so a neighbour in this list is also the
  // neighbour in the text.
  const old = plan.filter(isOld);
  const kept = old.filter((member) => member.stays);
  const last = old.at(-1) as OldMember;
  const endsInComma = commaAfter(text, last).length > 0 && fillsLine(text, last);
  // The last staying member passed so far. New members go right behind it, or before the first
  // staying one while there is none.
  let anchor: OldMember | undefined;

  return plan.flatMap((member) => {
    if (!isOld(member)) {
      const source = memberSource(member);
      return anchor ? insert(anchor.node.end, `, ${source}`) : insert((kept[0] as OldMember).start, `${source}, `);
    }
    if (member.stays) {
      anchor = member;
      return [];
    }
    // Those at the end take the comma before them along, so that none is left before the bracket.
    const isAtEnd = anchor === kept.at(-1) && !endsInComma;
    // Each one that goes at the end cuts the comma before it: when only a stays in `[a, b, c]`, b
    // takes the comma behind a, c the one behind b, and `[a]` is left. A staying member precedes
    // these, so the index can't fall below 0.
    const comma = commaAfter(text, isAtEnd ? (old[old.indexOf(member) - 1] as OldMember) : member);
    const { start, node } = member;
    // The whole line goes, with the comment behind the member.
    if (fillsLine(text, member)) return [...comma, cut(lineStart(text, start), lineEnd(text, node.end))];
    if (isAtEnd) return [...comma, cut(start - blanksBefore(text, start), node.end)];
    return [
      cut(start, node.end),
      ...comma.map(({ start, end }) => cut(start, end + (/^ [^#]/.test(text.slice(end, end + 2)) ? 1 : 0))),
    ];
  });
}

function memberSource({ key, value }: NewMember): string {
  return key === undefined ? renderInline(value) : `${renderKey(key)}: ${renderInline(value)}`;
}

/**
 * Blanks, line breaks and comments are skipped, so a comma on a later line counts too. The list is
 * empty when there is none.
 */
function commaAfter(text: string, { node }: OldMember): Splice[] {
  const at = skipTrivia(text, node.end);
  return text[at] === ',' ? [cut(at, at + 1)] : [];
}

function fillsLine(text: string, { start, node }: OldMember): boolean {
  return beginsLine(text, start) && /^[ \t]*,?[ \t]*(#.*)?\r?\n$/.test(text.slice(node.end, lineEnd(text, node.end)));
}

/**
 * Counts back no further than the start of the line.
 */
function blanksBefore(text: string, at: number): number {
  const lead = text.slice(lineStart(text, at), at);
  return lead.length - lead.trimEnd().length;
}
