const FENCE = /^\s*(`{3,}|~{3,})(.*)$/;
const LIST_ITEM = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;

/**
 * Cuts Markdown into pieces that mean the same alone as together. While an answer streams in, only its last piece
 * changes, so only that has to be read again.
 */
export function markdownBlocks(text: string): string[] {
  // A definition may serve links anywhere in the text.
  if (DEFINITION.test(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  let fence: string | undefined;
  let afterBlank = false;
  for (const line of text.split('\n')) {
    if (afterBlank && fence === undefined && beginsBlock(line, block)) {
      blocks.push(block.join('\n'));
      block = [];
    }
    block.push(line);
    afterBlank = line.trim() === '';
    const [, run = '', rest = ''] = FENCE.exec(line) ?? [];
    if (fence === undefined) fence = run !== '' && !(run[0] === '`' && rest.includes('`')) ? run : undefined;
    else if (run.startsWith(fence) && rest.trim() === '') fence = undefined;
  }
  if (block.some((line) => line.trim() !== '')) blocks.push(block.join('\n'));
  return blocks;
}

/** What is indented, or another item of the same list, still belongs to what was before the blank line. */
function beginsBlock(line: string, block: readonly string[]): boolean {
  if (line.trim() === '' || /^\s/.test(line)) return false;
  const first = block.find((one) => one.trim() !== '');
  return first !== undefined && !(LIST_ITEM.test(line) && LIST_ITEM.test(first));
}
