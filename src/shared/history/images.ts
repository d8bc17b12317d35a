/** A user message that ends in "@image:" lines, which the engine writes for the images sent with a prompt. */
interface HistoryImageEnvelope {
  caption: string;
  paths: string[];
}

interface HistoryImageReferences {
  caption: string;
  count: number;
}

const IMAGE_LINE = '@image:';
const GENERATED_IMAGE_PATH =
  /[\\/]images[\\/](?:upload|clip|pdf_p\d+)_\d{8}_\d{6}_\d+\.(?:png|jpe?g|gif|webp|bmp|tiff?|svg|ico)$/i;
const STORED_PICTURE_NAME = /^(?:upload|clip|pdf_p\d+)_\d{8}_\d{6}_\d+\.\w+$/i;
const ABSOLUTE_PATH = /^(?:\/|[a-z]:[\\/]|\\\\)/i;
const PLACEHOLDER_LINE = /^\[(?:screenshot|image)\][ \t\r]*$/i;
const FENCE_LINE = /^ {0,3}(`{3,}|~{3,})(.*)$/s;

/** The engine has called the picture so as it stored it: to the user the name says nothing. */
export const isStoredPictureName = (name: string): boolean => STORED_PICTURE_NAME.test(name);

export function parseHistoryImageEnvelope(content: string): HistoryImageEnvelope | undefined {
  if (!content.includes(IMAGE_LINE)) return undefined;
  const lines = content.split('\n');
  while (lines.length > 0 && lines.at(-1)?.trim() === '') lines.pop();
  while (PLACEHOLDER_LINE.test(lines.at(-1) ?? '')) lines.pop();

  const paths: string[] = [];
  for (let path = generatedImagePath(lines.at(-1) ?? ''); path; path = generatedImagePath(lines.at(-1) ?? '')) {
    paths.unshift(path);
    lines.pop();
  }
  // Inside a code block the lines are an example that someone wrote, not images.
  if (paths.length === 0 || endsInsideCodeFence(lines)) return undefined;
  return { caption: lines.join('\n').replace(/\r$/, ''), paths };
}

export function parseHistoryImageReferences(content: string): HistoryImageReferences | undefined {
  const envelope = parseHistoryImageEnvelope(content);
  return envelope && { caption: envelope.caption, count: envelope.paths.length };
}

/** The path that an "@image:" line names, bare or in quotes. */
function generatedImagePath(line: string): string | undefined {
  if (!line.startsWith(IMAGE_LINE)) return undefined;
  let path = line.slice(IMAGE_LINE.length).trimEnd();
  const quote = path[0] ?? '';
  if (quote !== '' && '`"\''.includes(quote)) {
    if (path.length < 2 || !path.endsWith(quote)) return undefined;
    path = path.slice(1, -1);
    if (path.includes(quote)) return undefined;
  } else if (/\s/.test(path)) {
    return undefined;
  }
  return ABSOLUTE_PATH.test(path) && GENERATED_IMAGE_PATH.test(path) ? path : undefined;
}

/** True when a fenced code block is still open after the last line. */
function endsInsideCodeFence(lines: readonly string[]): boolean {
  let open: string | undefined;
  for (const line of lines) {
    const [, run = '', rest = ''] = FENCE_LINE.exec(line) ?? [];
    if (run === '') continue;
    if (open === undefined) open = run;
    else if (run.startsWith(open) && rest.trim() === '') open = undefined;
  }
  return open !== undefined;
}
