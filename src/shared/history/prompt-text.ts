/** What stands for attachments in a stored prompt, on either road. */
const ATTACHED = [
  /<file name="[^"]*" mime="[^"]*">\n[\s\S]*?\n<\/file>/g,
  /^(?:@(?:image|file|folder):.*|\[Attached (?:file|folder): .*\])$/gm,
];
const PICTURE_MARK = / \[(?:screenshot|image)\]$/i;

/** The words of a message alone, so that what was typed equals what the engine stored of it. */
export function normalizeBubbleContentForMatch(content: string): string {
  let words = ATTACHED.reduce((text, pattern) => text.replace(pattern, ''), content)
    .replace(/\s+/g, ' ')
    .trimEnd();
  while (PICTURE_MARK.test(words)) words = words.replace(PICTURE_MARK, '');
  return words.trim();
}
