import { isRecord } from '../record.ts';

const FILE_TOOLS = ['read_file', 'write_file', 'patch'];
const MAX_LENGTH = 120;
/** Control characters, and those that turn the direction of writing and so could disguise a name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to remove.
const INVISIBLE = /[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g;

/** The name of the file that a file tool works on, fit to be shown; nothing for other tools. */
export function fileToolTarget(tool: string, args: unknown): string | undefined {
  if (!FILE_TOOLS.includes(tool) || !isRecord(args) || typeof args.path !== 'string') return undefined;
  const name = args.path.split(/[\\/]/).findLast((piece) => piece !== '') ?? '';
  const shown = maskSecrets(name.slice(0, 512).replace(INVISIBLE, ' ')).trim();
  if (shown.length <= MAX_LENGTH) return shown || undefined;
  return `${shown.slice(0, MAX_LENGTH - 1).replace(/[\ud800-\udbff]$/, '')}…`;
}

function maskSecrets(text: string): string {
  return text.replace(/(api[_-]?key|token|password|secret)\s*[:=]\s*\S+/gi, '$1=…').replace(/\bsk-[a-z0-9_-]+/gi, '…');
}
