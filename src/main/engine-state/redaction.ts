/**
 * Takes credentials, addresses and local paths out of text that came from the engine or its installer, before anybody
 * sees it or it reaches a log.
 */

// biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character begins a control sequence.
const CONTROL_SEQUENCE = /\u001b\[[0-?]*[ -/]*[@-~]/g;

const ERROR_CODE =
  /(?<!\w)(?:ENOSPC|EACCES|EPERM|ENOENT|ETIMEDOUT|ECONNRESET|ECONNREFUSED|CERTIFICATE_VERIFY_FAILED|WinError\s+\d{1,5})(?!\w)/i;

const SENSITIVE_LINE = new RegExp(
  [
    'authorization',
    'bearer',
    'api[-_ ]?key',
    // Also at the end of DB_PASSWORD; but "monkey" and "tokens" are other words.
    '(?<![a-z0-9])(?:key|token|secret|password|passwd|credentials?)(?![a-z0-9])',
    '\\bsk-[\\w-]{16,}',
  ].join('|'),
  'i',
);

const ADDRESS = /\b(?!file:)[a-z][a-z0-9+.-]{1,20}:\/\/[^\s<>"']+/gi;
const LOCAL_PATH = /(?:^|(?<boundary>[\s"'“‘=(:,>[：，；（【]))(?:[a-z]:[\\/]|~[\\/]|\/|file:\/\/)|\\\\/i;
const QUOTES = ['"', "'", '“', '‘'];

export function redactInstallerText(text: string): string {
  return removeControlSequences(text).split(/\r?\n/).map(redactLine).join('\n');
}

export function removeControlSequences(text: string): string {
  return text.replace(CONTROL_SEQUENCE, '');
}

function redactLine(line: string): string {
  const code = ERROR_CODE.exec(line)?.[0].replace(/\s/g, '');
  if (SENSITIVE_LINE.test(line)) return `[installer output redacted${code ? `; code=${code}` : ''}]`;
  return cutAtLocalPath(line.replace(ADDRESS, '[url redacted]'), code);
}

/** Everything from the first path on goes: nobody can tell where a path with blanks ends. */
function cutAtLocalPath(line: string, code: string | undefined): string {
  const path = LOCAL_PATH.exec(line);
  if (!path) return line;
  const boundary = path.groups?.boundary ?? '';
  const kept = line.slice(0, path.index) + (QUOTES.includes(boundary) ? '' : boundary);
  return `${kept}[local path redacted]${code && !kept.includes(code) ? `; code=${code}` : ''}`;
}
