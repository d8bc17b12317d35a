import { appendFile, mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import type { LogTail } from '../../bridge/channels/install.ts';
import type { ConsoleLine } from '../../platform/types.ts';
import { enginePaths } from '../engine-files/index.ts';
import { appendDesktopLog } from '../log/index.ts';

export const OWN_LOG = 'desktop.log';
const LOG_FILES = ['agent.log', 'errors.log', 'gateway.log', OWN_LOG];
/** Far more than the lines that anybody asks for; a log may have grown to gigabytes. */
const MOST_BYTES = 4 << 20;

const logFolder = () => join(enginePaths.OSTREL_HOME, 'logs');

/** The last lines of one of the engine home's logs; of a name that isn't one, those of `agent.log`. */
export async function readLogs(logFile = 'agent.log', lines = 200): Promise<LogTail> {
  const path = join(logFolder(), LOG_FILES.includes(logFile) ? logFile : 'agent.log');
  const count = Number.isInteger(lines) && lines > 0 ? lines : 200;
  return { content: (await readTail(path)).split('\n').slice(-count).join('\n'), path };
}

export async function readTail(path: string): Promise<string> {
  try {
    await using file = await open(path);
    const { size } = await file.stat();
    const length = Math.min(size, MOST_BYTES);
    const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.toString('utf8', 0, bytesRead);
  } catch {
    return ''; // not written yet, or not ours to read
  }
}

const CREDENTIAL_CONFLICT = 'managed_credential_origin_mismatch';
const ROUTE_MISMATCH = '[route-diagnostic] renderer-session-route session-route-evidence-mismatch reason=';
const ROUTE_REASONS = [
  'route-missing',
  'provider-or-model',
  'api-mode-presence-invalid',
  'api-mode-missing',
  'api-mode-value',
  'api-mode-invalid',
  'api-mode-type',
  'api-mode-empty',
  'api-mode-presence-value',
  'base-url',
  'credential-slot',
  'route-kind-missing',
  'unknown',
];

const isRendererSessionRouteDiagnosticLine = (text: string) =>
  text.startsWith(ROUTE_MISMATCH) && ROUTE_REASONS.includes(text.slice(ROUTE_MISMATCH.length));

/** Keeps two warnings of the page's console on the disk, where support finds them. Takes its top frame's messages. */
export async function forwardRendererSessionRouteDiagnostic({
  level,
  text,
}: Pick<ConsoleLine, 'level' | 'text'>): Promise<void> {
  if (level !== 'warning') return;
  if (isRendererSessionRouteDiagnosticLine(text)) return appendDesktopLog('warn', [text]);
  if (text !== CREDENTIAL_CONFLICT) return;
  try {
    await mkdir(logFolder(), { recursive: true });
    await appendFile(join(logFolder(), 'agent.log'), `${new Date().toISOString()} [warning] ${text}\n`);
  } catch {
    // A note for support isn't worth a failure.
  }
}

const CHAT_TABS_LINE = /^\[chat-tabs\] (?:activated|close-(?:active|background)|restore-(?:started|succeeded|failed))$/;

/** Keeps what the page says of its tabs: fixed words only, so that nothing of a conversation reaches the log. */
export function forwardRendererChatTabsDiagnostic({ level, text }: Pick<ConsoleLine, 'level' | 'text'>): void {
  if (CHAT_TABS_LINE.test(text)) appendDesktopLog(level === 'warning' ? 'warn' : 'info', [text]);
}
