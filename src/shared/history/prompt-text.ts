/** What stands for attachments in a stored prompt, on either road. */
const FILE_BLOCK = /<file name="[^"]*" mime="[^"]*">\n[\s\S]*?\n<\/file>/g;
const REFERENCE = /^(?:@(?:image|file|folder):.*|\[Attached (?:file|folder): .*\])$/gm;
const PICTURE_MARK = / \[(?:screenshot|image)\]$/i;

/** Looks no further than to the last end of a file: from each opening behind it, a search would read all the rest. */
export function withoutFileBlocks(text: string, block: RegExp, ending: string): string {
  const last = text.lastIndexOf(ending);
  const end = last < 0 ? 0 : last + ending.length;
  return text.slice(0, end).replace(block, '') + text.slice(end);
}

/** The words of a message alone, so that what was typed equals what the engine stored of it. */
export function normalizeBubbleContentForMatch(content: string): string {
  let words = withoutFileBlocks(content, FILE_BLOCK, '\n</file>').replace(REFERENCE, '').replace(/\s+/g, ' ').trimEnd();
  while (PICTURE_MARK.test(words)) words = words.replace(PICTURE_MARK, '');
  return words.trim();
}
