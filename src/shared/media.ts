/** Where a picture or a file of a conversation lies. Only "embedded" and "local" ones may be touched unasked. */
type MediaPlace = 'embedded' | 'web' | 'network' | 'local';

/** Shares of other machines, as Windows and the automounter write them. Looking at one signs in there. */
const NETWORK_PATH = /^(?:[\\/]{2}|[\\/]+net[\\/])/i;

export function mediaPlace(source: string): MediaPlace {
  if (/^data:/i.test(source)) return 'embedded';
  if (/^https?:\/\//i.test(source)) return 'web';
  const path = (/^file:/i.test(source) ? pathIn(source) : source).replace(/%5c|%2f/gi, '/');
  const climbsToNetwork = /[\\/]\.{1,2}[\\/]+net[\\/]/i.test(path);
  return NETWORK_PATH.test(path) || climbsToNetwork ? 'network' : 'local';
}

/** What a file address leads to. Its slashes, dots and letters may be written in many ways, and tabs between them. */
function pathIn(address: string): string {
  const { host, pathname } = URL.parse(address) ?? { host: '?', pathname: '' }; // What can't be read is trusted least.
  const path = pathname.replace(/%([2-7][\da-f])/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  return host === '' ? path : `//${host}${path}`;
}

export const MAX_MEDIA_BYTES = 25 * 1024 * 1024;

export const MIME_BY_EXT: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.bmp': 'image/bmp',
  '.avif': 'image/avif',
};

export const EXT_BY_MIME: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(MIME_BY_EXT).map(([extension, mime]) => [mime, extension]),
);

const LONGEST_NAME = 60;

/** A name from outside as one that every system takes for a file, and that leads into no other folder. */
export function bareFileName(name: string, fallback: string): string {
  const last = name.split(/[\\/]/).at(-1) ?? '';
  const plain = last.replace(/[\p{Cc}\p{Cf}<>:"|?*]/gu, '_').replace(/^[.\s]+|[.\s]+$/g, '');
  const extension = /\.\w{1,10}$/.exec(plain)?.[0] ?? '';
  const stem = [...plain.slice(0, plain.length - extension.length)].slice(0, LONGEST_NAME).join('');
  if (stem === '') return fallback;
  const isDevice = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(stem);
  return `${isDevice ? '_' : ''}${stem}${extension}`;
}
