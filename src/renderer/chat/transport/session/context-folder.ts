/*
 * Sets a session's working folder and reports the outcome as a result value instead of throwing
 * when the request fails. A busy session is asked again for a short time; other failures are
 * sorted by their error code. The path comparison also serves callers that check a folder reported
 * by the engine.
 */
import { DASHBOARD_ERROR } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { pause } from '../../../pause.ts';
import type { ContextFolderResult } from '../types.ts';
import { errorCode } from './errors.ts';

const BUSY_RETRY_MS = 300;
const BUSY_RETRY_STEP_MS = 50;

/** Makes the folder the session's working folder. A session that is just ending a turn is asked again. */
export async function applyContextFolderToSession(
  client: DashboardSocket,
  sessionId: string,
  folder: string,
): Promise<ContextFolderResult> {
  const deadline = Date.now() + BUSY_RETRY_MS;
  for (;;) {
    try {
      // An answer alone isn't success: the folder that the engine names must be the requested one.
      const { cwd } = await client.request('session.cwd.set', { session_id: sessionId, cwd: folder });
      return typeof cwd === 'string' && sameContextFolder(cwd, folder)
        ? { ok: true }
        : { ok: false, reason: 'unavailable' };
    } catch (error) {
      const code = errorCode(error);
      // The deadline is checked before the pause, so a try that fails at 290 ms is still followed
      // by one at about 340 ms.
      if (code !== DASHBOARD_ERROR.busy || Date.now() >= deadline) return { ok: false, reason: refusal(code) };
      await pause(BUSY_RETRY_STEP_MS);
    }
  }
}

function refusal(code: unknown): 'busy' | 'unavailable' | 'rejected' | 'connection' {
  if (code === DASHBOARD_ERROR.busy) return 'busy';
  if (code === DASHBOARD_ERROR.folderMissing || code === DASHBOARD_ERROR.notAFolder) return 'unavailable';
  // A numeric code shows that the engine answered; anything else is put down to the connection.
  return typeof code === 'number' ? 'rejected' : 'connection';
}

/** Windows writes the same folder in several ways. */
export function sameContextFolder(one: string, other: string): boolean {
  return comparable(one) === comparable(other);
}

/**
 * Only drive paths lose their case and backslashes: `C:\Work\` becomes `c:/work`, while `/Work`
 * and `/work` stay different.
 */
function comparable(path: string): string {
  const text = path.trim().replace(/[\\/]+$/, '');
  return /^[a-z]:(?:[\\/]|$)/i.test(text) ? text.replaceAll('\\', '/').toLowerCase() : text;
}
