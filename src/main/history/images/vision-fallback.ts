const REFERENCE = /\[image attached at:/gi;
const PLACEHOLDER_AT_END = /\[(?:screenshot|image)\]$/i;

interface VisionFallback {
  /** The user's own text. */
  content: string;
  /** '' when the engine put no reference in place of an image. */
  imagePath: string;
}

/**
 * Finds the "[Image attached at: PATH]" with which the engine ends a message whose image its model can't see.
 * Only the last one counts, on a line of its own.
 */
export function extractLeadingVisionImageFallback(content: string): VisionFallback {
  const none = { content, imagePath: '' };
  const text = stripTrailingImagePlaceholders(content);
  const reference = text.endsWith(']') ? [...text.matchAll(REFERENCE)].at(-1) : undefined;
  if (!reference) return none;
  const before = text.slice(0, reference.index).trimEnd();
  const gap = text.slice(before.length, reference.index);
  const imagePath = text.slice(reference.index + reference[0].length, -1).trim();
  if (!imagePath || (before !== '' && !gap.includes('\n'))) return none;
  return { content: before, imagePath };
}

/** The text without the "[screenshot]" and "[image]" marks at its end. */
export function stripTrailingImagePlaceholders(text: string): string {
  let rest = text.trimEnd();
  for (let mark = markAtEnd(rest); mark; mark = markAtEnd(rest)) rest = rest.slice(0, -mark.length).trimEnd();
  return rest;
}

const markAtEnd = (text: string): string | undefined => PLACEHOLDER_AT_END.exec(text.slice(-12))?.[0];
