import { type MediaSegment, parseMediaTokens } from '../../media/index.ts';

/**
 * Markdown would take a path's backslashes and underscores for its own, and cutting the text at a path would break the
 * table or list around it. So a mark stands for each file while the text is read, and the file is drawn in its place.
 */
const MARK = /\ufdd0(\d+)\ufdd1/g;

export function withMediaMarks(text: string): { marked: string; media: MediaSegment[] } {
  const media: MediaSegment[] = [];
  const pieces = parseMediaTokens(text).map((one) =>
    one.type === 'text' ? one.value : `\ufdd0${media.push(one) - 1}\ufdd1`,
  );
  return { marked: pieces.join(''), media };
}

/** As much of the Markdown tree as is needed here. */
interface Node {
  type: string;
  value?: string;
  url?: string;
  children?: Node[];
  data?: object;
}

/** A step for the Markdown reader: marks in text become elements with `data-media`; all others are written back. */
export function placeMedia(media: readonly MediaSegment[]) {
  const written = (text: string) => text.replace(MARK, (_, index) => media[Number(index)]?.raw ?? '');
  const element = (index: string, children: Node[]): Node => ({
    type: 'media',
    children,
    data: { hName: 'span', hProperties: { 'data-media': index } },
  });

  function place(node: Node, isAddress: boolean): Node[] {
    if (node.type === 'text' && !isAddress) {
      return (node.value ?? '')
        .split(MARK)
        .map((piece, at) =>
          at % 2
            ? element(piece, [{ type: 'text', value: media[Number(piece)]?.raw ?? '' }])
            : { type: 'text', value: piece },
        );
    }
    const linked = node.type === 'link' ? /^\ufdd0(\d+)\ufdd1$/.exec(node.url ?? '')?.[1] : undefined;
    // The words of a link stay its words, unless they are a picture.
    const staysText = isAddress || (node.type === 'link' && (linked !== undefined || !holdsPicture(node)));
    node.children &&= node.children.flatMap((child) => place(child, staysText));
    node.value &&= written(node.value);
    node.url &&= written(node.url);
    return [linked === undefined ? node : element(linked, node.children ?? [])];
  }

  const holdsPicture = (link: Node) =>
    link.children?.some(({ value = '' }) =>
      [...value.matchAll(MARK)].some(([, index]) => media[Number(index)]?.source === 'markdown'),
    );

  return (tree: Node) => void (media.length > 0 && place(tree, false));
}
