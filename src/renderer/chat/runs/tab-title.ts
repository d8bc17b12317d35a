import { withoutFileBlocks } from '../../../shared/history/prompt-text.ts';
import { withoutMarkdown } from '../../../shared/markdown.ts';

/** No title reaches so far into a text, and a pasted one may have megabytes. */
const LOOKED_AT = 10_000;
const FILE_BLOCK = /<file\b[^>]*>[\s\S]*?<\/file>/gi;
const REFERENCE = /(^|\s)@(?:image|file|folder|audio|video)\s*:[^\r\n]*/gi;
const MEDIA_MARKER = /(^|\s)MEDIA\s*:[^\r\n]*/gi;
const MARKDOWN_IMAGE = /!\[[^\]\n]*\]\([^)\n]*\)/g;
const LOCAL_PATH = /(^|[\s("'“])(?!^\/[^\s/]+(?:\s|$))(?:[a-z]:[\\/]|\\\\|~[\\/]|\/)[^\s"'”)）]*/gi;

/**
 * A text as a tab's title: without references to files, images and local paths, and in plain words, as the list of
 * chats has it. Empty when it held nothing else.
 */
export function tabTitle(text: string): string {
  const words = withoutFileBlocks(text, FILE_BLOCK, '</file>')
    .slice(0, LOOKED_AT)
    .replace(REFERENCE, '$1')
    .replace(MEDIA_MARKER, '$1')
    .replace(MARKDOWN_IMAGE, '')
    .replace(LOCAL_PATH, '$1');
  return withoutMarkdown(words);
}
