import { finiteNumber, type Payload, trimmedText } from './text.ts';

/** Something the agent wants the user to notice, shown apart from the conversation. */
interface AgentNotice {
  id: string;
  text: string;
  level: 'error' | 'warning' | 'success' | 'info';
  /** Null: it stays until dismissed. */
  durationMs: number | null;
}

const LEVELS: Record<string, AgentNotice['level']> = {
  error: 'error',
  critical: 'error',
  fatal: 'error',
  warning: 'warning',
  warn: 'warning',
  success: 'success',
  ok: 'success',
};

export function parseAgentNotice(notice: Payload): AgentNotice | undefined {
  const text = trimmedText(notice, 'text');
  if (text === '') return undefined;
  const ttl = finiteNumber(notice.ttl_ms);
  return {
    id: trimmedText(notice, 'key') || trimmedText(notice, 'id') || `agent:${text}`,
    text,
    level: LEVELS[String(notice.level).toLowerCase()] ?? 'info',
    durationMs: ttl !== undefined && ttl > 0 ? ttl : null,
  };
}

/** The id of the notice to take away. */
export function parseAgentNoticeClear(payload: Payload): string | undefined {
  return trimmedText(payload, 'key') || undefined;
}

export function parseSessionTitle(payload: Payload): string | undefined {
  return trimmedText(payload, 'title') || undefined;
}
