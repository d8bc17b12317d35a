import { SESSION_TERMINAL_SOURCES } from '../../../../shared/history/sessions.ts';
import { fieldsOf } from '../../../../shared/record.ts';
import { forgetBegunHere, noteBegunHere, readBegunHere } from '../../../history/index.ts';
import { sessionPath } from '../address.ts';
import { remoteRequestJson } from '../request.ts';
import { type HttpTarget, httpTarget } from '../target.ts';
import { firstText } from '../values.ts';

const FOLLOWED_AT_ONCE = 8;
const FOLLOW_MS = 4000;

/**
 * An engine files what comes by the legacy road under the terminal's door, and behind an address it can't be told that
 * the user began it here. So this computer remembers it.
 */
export async function httpClaimSessionForDesktop(sessionId: string, profile: string): Promise<boolean> {
  noteBegunHere([sessionId], httpTarget(profile), profile);
  return true;
}

/** Gives a row of a conversation that began here the desktop as its source. */
export function claimerFor(target: HttpTarget): <Row extends { source: string }>(id: string, row: Row) => Row {
  const begun = readBegunHere(target, target.profile);
  return (id, row) =>
    begun.has(id) && SESSION_TERMINAL_SOURCES.includes(row.source) ? { ...row, source: 'desktop' } : row;
}

/** Follows conversations that began here to the ids under which they go on after a compression. */
export function createBegunFollower() {
  /** Not listed, and gone on nowhere: deleted or archived there, or not stored yet. */
  const atRest = new Set<string>();

  return async function followBegunHere(target: HttpTarget, listedIds: ReadonlySet<string>): Promise<void> {
    for (const id of listedIds) atRest.delete(id);
    const missing = [...readBegunHere(target, target.profile)].filter((id) => !listedIds.has(id) && !atRest.has(id));
    const follow = async (id: string) => {
      const latest = await latestOf(target, id);
      if (!latest || latest === id) return void atRest.add(id);
      noteBegunHere([latest], target, target.profile);
      forgetBegunHere([id], target, target.profile);
    };
    await Promise.all(missing.slice(0, FOLLOWED_AT_ONCE).map(follow));
  };
}

async function latestOf(target: HttpTarget, id: string): Promise<string | undefined> {
  const options = { timeoutMs: FOLLOW_MS };
  // An engine that doesn't tell keeps it under "Terminal".
  const reply = await remoteRequestJson(target, sessionPath(id, '/latest-descendant'), options).catch(() => null);
  return firstText(fieldsOf(reply).session_id);
}
