import ReactMarkdown from 'react-markdown';
import { mediaPlace } from '../../../../shared/media.ts';
import { type Copied, copiedParts, element, type Part } from '../../../copying/index.ts';
import type { MediaSegment } from '../../media/index.ts';
import { markdownBlocks } from './markdown-blocks.ts';
import { readingOf } from './reading.ts';

/** As much of the tree of a read text as is needed here. */
interface Node {
  type: string;
  tagName?: string;
  value?: string;
  properties?: Record<string, unknown>;
  children?: Node[];
}

/** An agent's text as it is shown, for the clipboard: nobody's letter has Markdown's signs in it. */
export const copiedAnswer = (text: string): Copied =>
  copiedParts(partsOfText(text) ?? markdownBlocks(text).flatMap(blockParts));

/** One that can't be read stands as it was written. */
const blockParts = (text: string): readonly Part[] => partsOfText(text) ?? [{ tag: 'pre', parts: [text] }];

function partsOfText(text: string): readonly Part[] | undefined {
  const reading = readingOf(text, { isModels: true });
  if (!reading) return undefined;
  const { media, remarkPlugins, written } = reading;
  let root: Node = { type: 'root' };
  const keepTree = () => (tree: Node) => {
    root = tree;
  };
  try {
    // A function without state, so it can be called where nothing is drawn.
    ReactMarkdown({ children: written, remarkPlugins, rehypePlugins: [keepTree] });
  } catch {
    return undefined; // Nor can it be drawn.
  }
  return partsOf(root, media);
}

function partsOf({ type, tagName = '', value, properties = {}, children = [] }: Node, media: readonly MediaSegment[]) {
  if (value !== undefined) return type === 'comment' ? [] : [value];
  const parts: Part[] = children.flatMap((child) => partsOf(child, media));
  const segment = media[Number(properties['data-media'])];
  return segment ? fileParts(segment, parts) : element(tagName, (name) => properties[name], parts);
}

/** A picture on another machine stays a link: whoever gets the text may not want to load it. */
function fileParts({ token: { src, name }, raw }: MediaSegment, words: readonly Part[]): readonly Part[] {
  const place = mediaPlace(src);
  const isNamed = words.length > 0 && words[0] !== raw;
  if (place === 'embedded') return element('img', (one) => ({ src, alt: name })[one], []);
  if (place === 'web') return element('a', (one) => ({ href: src })[one], isNamed ? words : [name]);
  return isNamed ? words : [src];
}
