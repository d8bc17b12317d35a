import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConsoleLine } from '../../platform/types.ts';
import { logFolder } from '../engine-files/index.ts';
import { appendDesktopLog } from '../log/index.ts';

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
