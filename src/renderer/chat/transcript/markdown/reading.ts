import type { ComponentProps } from 'react';
import type ReactMarkdown from 'react-markdown';
import remarkBreaks from 'remark-breaks';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkCjkStrikethrough from 'remark-cjk-friendly-gfm-strikethrough';
import remarkGfm from 'remark-gfm';
import { isTooIntricate } from './intricacy.ts';
import { LONGEST_BLOCK } from './markdown-blocks.ts';
import { meantLines } from './meant-lines.ts';
import { keepSigns } from './meant-signs.ts';
import { placeMedia, withMediaMarks } from './media-marks.ts';
import { dropStandIns, RESERVED, withAddressEnds, withStandIns } from './stand-ins.ts';

type Plugins = NonNullable<ComponentProps<typeof ReactMarkdown>['remarkPlugins']>;

/** Figures such as 10~20 are no struck out text, and Chinese sets no blanks around what it stresses. */
const TWO_TILDES = { singleTilde: false };
const READERS: Plugins = [
  [remarkGfm, TWO_TILDES],
  remarkCjkFriendly,
  [remarkCjkStrikethrough, TWO_TILDES],
  keepSigns,
  dropStandIns,
];

/** An embedded one is long, but only its mark is read. */
const PICTURE = /\(data:image\/[^()\s]+(?=[)\s])/g;

export interface ReadingOptions {
  /** Its line ends stay: a model writes them where it means them. In a document they only fit its lines to a width. */
  isModels: boolean;
  /** More of it is on its way. */
  grows?: boolean | undefined;
}

/** What Markdown's reader is given for a block, and the files in it; nothing when it can't be read in time, or at all. */
export function readingOf(text: string, { isModels, grows }: ReadingOptions) {
  const isShort = text.length <= LONGEST_BLOCK || text.replace(PICTURE, '').length <= LONGEST_BLOCK;
  if (!isShort || RESERVED.test(text)) return undefined;
  const { marked, media } = withMediaMarks(withAddressEnds(text));
  if (marked.length > LONGEST_BLOCK || isTooIntricate(marked)) return undefined;
  const remarkPlugins: Plugins = [...READERS, ...(isModels ? [remarkBreaks] : []), [placeMedia, media]];
  return { media, remarkPlugins, written: meantLines(withStandIns(marked, grows), { isModels, grows }) };
}
