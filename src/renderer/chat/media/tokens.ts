import { mediaPlace } from '../../../shared/media.ts';

export interface MediaToken {
  /** A path, a web address or a data URL. */
  src: string;
  name: string;
  isImage: boolean;
}

export interface MediaSegment {
  type: 'media';
  token: MediaToken;
  /** The text that it stands for. */
  raw: string;
  source: 'marker' | 'markdown' | 'path';
  start: number;
}

type ContentSegment = { type: 'text'; value: string; start: number } | MediaSegment;

const IMAGE_EXT = /\.(?:png|jpe?g|gif|webp|svg|bmp|avif)$/i;
/** What people are handed as a result. Source files are talked about all the time, and stay text. */
const BARE_PATH_EXT =
  'png|jpe?g|gif|webp|svg|bmp|avif|pdf|docx?|xlsx?|pptx?|odt|ods|odp|csv|tsv|txt|md|rtf|epub|html?|json|zip|tar|tgz|gz|7z|mp3|wav|ogg|opus|m4a|flac|mp4|mov|webm|mkv';
const PATH_START = String.raw`(?:[a-z]:[\\/]|\\\\|/|~[\\/])`;

// Every run is bounded, so that no answer can make the search take long.
const MEDIA_RE = /MEDIA:[ \t]*(?:`([^`\n]{1,1024})`|"([^"\n]{1,1024})"|'([^'\n]{1,1024})'|(\S+))/g;
const MARKDOWN_IMAGE_PATH_RE =
  /!\[[^\]\n]{0,512}\]\(\s{0,8}(?:<([^>\n]{1,2048})>|(data:[^)\s]+|[^)\n]{0,2048}?))(?:\s{1,8}(["'])[^)\n]{0,512}\3)?\s{0,8}\)/g;
const INLINE_PATH_RE = new RegExp(
  String.raw`(?<![\w/\\.:])${PATH_START}[^\s|]{0,512}?\.(?:${BARE_PATH_EXT})(?!\.\w)(?=[\s|).,;:!?\]}>"'*，。；：！？、）”]|$)`,
  'gi',
);
const ABS_PATH_LINE_RE = new RegExp(String.raw`^${PATH_START}.{0,512}\.(?:${BARE_PATH_EXT})$`, 'gim');
/** Fenced blocks, also one that is still open, and spans. */
const CODE_RE = /^[ \t>]*(`{3,}(?!.*`)|~{3,})[\s\S]*?(?:^[ \t>]*\1|(?![\s\S]))|(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\2(?!`)/gm;

type Range = readonly [start: number, end: number];

const inCode = (index: number, ranges: readonly Range[]) => ranges.some(([from, to]) => index >= from && index < to);

/** The text, cut where it points at a file. Nothing inside code does; of two forms at one place the more explicit wins. */
export function parseMediaTokens(text: string): ContentSegment[] {
  const found: MediaSegment[] = [];
  let code: Range[] | undefined;
  const take = (source: MediaSegment['source'], start: number, raw: string, src: string, isAddress = false) => {
    code ??= [...text.matchAll(CODE_RE)].map(({ index, 0: all }) => [index, index + all.length]);
    const overlaps = found.some((other) => start < other.start + other.raw.length && other.start < start + raw.length);
    if (!src || overlaps || inCode(start, code)) return;
    found.push({ type: 'media', token: describe(src, isAddress), raw, source, start });
  };

  for (const { index, 0: raw, 1: ticked, 2: double, 3: single, 4: bare = '' } of text.matchAll(MEDIA_RE)) {
    // The end of the sentence, of the bold text or of the table's cell is not the file's.
    const after = /[*|.,;!。，]{1,8}$/.exec(bare)?.[0].length ?? 0;
    take(
      'marker',
      index,
      raw.slice(0, raw.length - after),
      ticked ?? double ?? single ?? bare.slice(0, bare.length - after),
    );
  }
  for (const { index, 0: raw, 1: angled, 2: plain = '' } of text.matchAll(MARKDOWN_IMAGE_PATH_RE)) {
    take('markdown', index, raw, angled ?? plain, true);
  }
  for (const pattern of [INLINE_PATH_RE, ABS_PATH_LINE_RE]) {
    for (const { index, 0: raw } of text.matchAll(pattern)) {
      // In a link a blank is written as "%20".
      take('path', index, raw, raw, text.slice(0, index).endsWith(']('));
    }
  }

  const segments: ContentSegment[] = [];
  let start = 0;
  for (const media of found.sort((a, b) => a.start - b.start)) {
    if (media.start > start) segments.push({ type: 'text', value: text.slice(start, media.start), start });
    segments.push(media);
    start = media.start + media.raw.length;
  }
  return start < text.length ? [...segments, { type: 'text', value: text.slice(start), start }] : segments;
}

/** What the source of a Markdown image points at. */
export const describeImageSrc = (src: string): MediaToken => describe(src, true);

function describe(src: string, isAddress: boolean): MediaToken {
  const place = mediaPlace(src);
  if (place === 'embedded') {
    const kind = /^data:image\/(\w+)/i.exec(src)?.[1];
    return { src, name: kind ? `image.${kind}` : 'file', isImage: kind !== undefined };
  }
  if (place === 'web') {
    const url = URL.parse(src);
    const name = decoded(url?.pathname.split('/').at(-1) ?? '');
    // Pictures that a server makes on request have no extension.
    return {
      src,
      name: name || (url?.host ?? src),
      isImage: IMAGE_EXT.test(name) || (isAddress && !name.includes('.')),
    };
  }
  const path = isAddress && !/^file:/i.test(src) ? decoded(src) : src;
  return { src: path, name: path.split(/[\\/]/).at(-1) || path, isImage: IMAGE_EXT.test(path) };
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address; // A "%" that is part of the name.
  }
}
