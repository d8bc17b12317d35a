import { runEngineCommand } from '../engine-files/index.ts';

const SESSION_EXPORT_FORMATS = ['md', 'html', 'jsonl'];

interface SessionExportRequest {
  sessionId: string;
  outputDir: string;
  format?: string;
}

type SessionExportResult = { ok: true } | { ok: false; error: string };

/** The engine's words for an export, which never holds credentials; nothing when session or folder is missing. */
export function buildSessionExportArgs({ sessionId, outputDir, format }: SessionExportRequest): string[] | undefined {
  const [id, folder] = [sessionId?.trim(), outputDir?.trim()];
  if (!id || !folder) return undefined;
  const form = SESSION_EXPORT_FORMATS.find((known) => known === format) ?? 'md';
  return ['sessions', 'export', '--session-id', id, '--format', form, '--redact', '--output', folder];
}

/** Writes a stored conversation into the folder. Never rejects. */
export async function exportSession(request: SessionExportRequest): Promise<SessionExportResult> {
  const words = buildSessionExportArgs(request);
  if (!words) return { ok: false, error: 'session-export-bad-request' };
  const { ok, error } = await runEngineCommand(words, { timeoutMs: 120_000 });
  return ok ? { ok } : { ok, error: error || 'session-export-failed' };
}
