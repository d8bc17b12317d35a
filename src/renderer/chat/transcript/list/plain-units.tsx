import { memo } from 'react';
import { withoutMarkdown } from '../../../../shared/markdown.ts';
import { captionOf, isBubbleMessage } from '../../rows/index.ts';
import { isFromUser, type TimelineUnit } from './units.ts';

/** The bare words of units that aren't drawn, for the browser to search in: drawing thousands would take seconds. */
export const PlainUnits = memo(function PlainUnits({ units }: { units: readonly TimelineUnit[] }) {
  return units.map((unit) =>
    isFromUser(unit) ? (
      <div key={unit.id} className="unit bare from-user opens" data-unit={unit.id}>
        <div className="said">
          <p>{wordsOf(unit)}</p>
        </div>
      </div>
    ) : (
      <div key={unit.id} className="unit bare" data-unit={unit.id}>
        <div className="agent">
          <p className="plain">{wordsOf(unit)}</p>
        </div>
      </div>
    ),
  );
});

function wordsOf(unit: TimelineUnit): string {
  if (unit.kind !== 'message' || !isBubbleMessage(unit.msg)) return '';
  const words = captionOf(unit.msg);
  return isFromUser(unit) ? words : plainText(words);
}

/** Longer lines hold data, and no Markdown. */
const LONGEST_LINE = 2000;
const FENCE = /^ *(?:```|~~~).*$/m;

/** Line by line, and code as it is. */
function plainText(text: string): string {
  const plain = (line: string) => (line.length > LONGEST_LINE ? line : withoutMarkdown(line));
  return text
    .split(FENCE)
    .map((part, index) => (index % 2 === 1 ? part : part.split('\n').map(plain).join('\n')).trim())
    .join('\n\n')
    .trim();
}
