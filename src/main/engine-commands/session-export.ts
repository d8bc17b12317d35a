import { access, constants, cp, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { moveWhenFree, removeWhenFree, whenFree } from '../../platform/files/index.ts';
import { profileArgs, runEngineCommand } from '../engine-files/index.ts';
import { partsOfConversation } from '../history/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';
import { joinExports } from './join-exports.ts';

const SESSION_EXPORT_FORMATS = ['md', 'html', 'jsonl'];

interface SessionExportRequest {
  sessionId: string;
  outputDir: string;
  format?: string;
  profile?: string;
}

type SessionExportResult = { ok: true } | { ok: false; error: string };

const formatOf = ({ format }: SessionExportRequest): string =>
  SESSION_EXPORT_FORMATS.find((known) => known === format) ?? 'md';

/** The engine's words for an export, which never holds credentials; nothing when session or folder is missing. */
export function buildSessionExportArgs(request: SessionExportRequest): string[] | undefined {
  const [id, folder] = [request.sessionId?.trim(), request.outputDir?.trim()];
  if (!id || !folder) return undefined;
  return ['sessions', 'export', '--session-id', id, '--format', formatOf(request), '--redact', '--output', folder];
}

/** Writes a stored conversation into the folder, with what was said before it was compressed. Never rejects. */
export async function exportSession(request: SessionExportRequest): Promise<SessionExportResult> {
  if (!buildSessionExportArgs(request)) return { ok: false, error: 'session-export-bad-request' };
  let room: string | undefined;
  try {
    room = await mkdtemp(join(tmpdir(), 'quorvel-export-'));
    await exportInto(request, room);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: (error as Error).message || 'session-export-failed' };
  } finally {
    // The export itself has been made, or has told why not.
    if (room) await rm(room, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}

/** The engine gives one session at a time. Nothing lands in the user's folder before it has given all of them. */
async function exportInto(request: SessionExportRequest, room: string): Promise<void> {
  const profile = profileOrActive(request.profile);
  const texts = [];
  let file = '';
  for (const { sessionId, ...part } of partsOfConversation(request.sessionId.trim(), profile)) {
    const words = buildSessionExportArgs({ ...request, sessionId, outputDir: room }) ?? [];
    const { ok, error } = await runEngineCommand([...profileArgs(profile), ...words], { timeoutMs: 120_000 });
    if (!ok) throw new Error(error);
    file = (await readdir(room)).find((name) => name.endsWith(`.${formatOf(request)}`)) ?? '';
    if (!file) throw new Error('');
    texts.push({ text: await whenFree(() => readFile(join(room, file), 'utf8')), ...part });
    removeWhenFree(join(room, file));
  }
  const folder = request.outputDir.trim();
  await cp(room, folder, { recursive: true, dereference: true }); // The folder may be a link.
  await replace(join(folder, file), joinExports(texts));
}

/** An earlier export stays where the disk is full. That can be far away and silent, so nobody else waits for it. */
async function replace(file: string, text: string): Promise<void> {
  await access(file, constants.W_OK).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  const staged = `${file}.new`;
  try {
    await writeFile(staged, text);
    await moveWhenFree(staged, file);
  } finally {
    await rm(staged, { force: true }).catch(() => {});
  }
}
