/*
 * Deletes conversations from the host's store in two steps that share one Python program. The
 * first reads the affected rows without writing; the second sends those rows back as `expected`,
 * and the program deletes only if the same query, now under the write lock, still gives them. The
 * error codes keep apart a plan that couldn't be read, a scope that changed, a store left
 * untouched and an outcome that nobody knows.
 */
import { fieldsOf } from '../../../../shared/record.ts';
import { historySql } from '../../../history/index.ts';
import type { FarPlan } from '../../deletion.ts';
import { sshProfileHome } from '../engine-command.ts';
import type { SshArchive } from './archive.ts';
import { literal, WITH_STORE } from './program.ts';

/** Giving up early would turn the deletion of many long conversations into an unknown outcome. */
const COMMIT_MS = 180_000;

/**
 * Must reach the commit unaltered: the home is compared with the profile's current one, and the
 * rows with what the store holds then.
 */
export interface SshSessionDeletionPlan extends FarPlan {
  /** Of the profile, when the plan was read. */
  home: string;
}

/** With `expected` it deletes, if the rows are still those once it holds the lock. Without, it only tells the rows. */
const DELETION_PROGRAM = `${WITH_STORE}
writes = "expected" in asked
db = connect(asked["home"], "rw" if writes else "ro")
db.execute("PRAGMA foreign_keys = ON")
try:
    db.execute("BEGIN IMMEDIATE" if writes else "BEGIN")
except sqlite3.Error:
    answer("not-written")
plan = ${literal(historySql.SESSION_DELETION_SQL)} if knows_segments(db) else ${literal(historySql.EXACT_SESSION_DELETION_SQL)}
rows = db.execute(plan, [json.dumps(asked["ids"])]).fetchall()
if not writes:
    answer(rows)
if rows != asked["expected"]:
    answer("changed")

def delete():
    sessions = [row["segment_id"] for row in rows]
    if knows_segments(db):
        # The sessions of its sub-agents and tools hold the conversation's words too, and nothing would lead to them any more.
        sessions += [row["id"] for row in db.execute(${literal(historySql.HELPER_SESSIONS_SQL)}, [json.dumps(sessions)])]
    stored, prompts = columns(db, "sessions"), set()
    for id in dict.fromkeys(sessions):
        if "system_prompt_hash" in stored:
            prompts.add(db.execute("SELECT system_prompt_hash AS hash FROM sessions WHERE id = ?", [id]).fetchone()["hash"])
        if "parent_session_id" in stored:
            db.execute("UPDATE sessions SET parent_session_id = NULL WHERE parent_session_id = ?", [id])
        db.execute("DELETE FROM messages WHERE session_id = ?", [id])
        if db.execute("DELETE FROM sessions WHERE id = ?", [id]).rowcount != 1:
            raise RuntimeError("session deletion count changed")
    for prompt in filter(None, prompts):
        db.execute("""DELETE FROM system_prompts WHERE hash = :hash
            AND NOT EXISTS (SELECT 1 FROM sessions WHERE system_prompt_hash = :hash)""", {"hash": prompt})
    db.execute("COMMIT")

try:
    delete()
except sqlite3.Error:
    # Such as a full disk. Only a store that still holds them all proves that nothing was written.
    db.close()
    if connect(asked["home"], "ro").execute(plan, [json.dumps(asked["ids"])]).fetchall() != rows:
        raise
    answer("not-written")
answer("committed")
`;

/**
 * Returns `never`, so it serves both as a catch handler and inside an expression. It is thrown
 * only before a commit is sent, so this code means that nothing was deleted.
 */
function unavailable(cause: unknown): never {
  throw new Error('session-deletion-ownership-unavailable', { cause });
}

/** Every stored session that goes when these are deleted. */
export async function sshReadSessionDeletionPlan(
  { line, profile }: SshArchive,
  ids: string[],
): Promise<SshSessionDeletionPlan> {
  const home = await sshProfileHome(line, profile).catch(unavailable);
  const reply = await line.python(DELETION_PROGRAM, { home, ids }).catch(unavailable);
  // A string such as `not-written`, when the transaction couldn't begin, ends here too.
  if (!Array.isArray(reply)) unavailable(reply);
  // The host later compares the whole list with its own, so the order and both fields have to
  // survive this step. One row with an id that wasn't asked for, or without a segment, rejects the
  // entire plan.
  const rows = reply.map(fieldsOf).map(({ selected_id, segment_id }) => {
    const isAsked = typeof selected_id === 'string' && ids.includes(selected_id);
    return isAsked && typeof segment_id === 'string' && segment_id ? { selected_id, segment_id } : unavailable(reply);
  });
  // One asked id may own several segments, but no segment may appear twice: (a, a) and (a, b)
  // pass, (a, b) and (c, b) don't. A repeated segment is deleted once at most, so it would blur
  // whose it is.
  if (new Set(rows.map((row) => row.segment_id)).size !== rows.length) unavailable(reply);
  return { home, rows };
}

/** Deletes exactly the plan, or fails with a code. `current` is asked at the last moment before anything is sent. */
export async function sshCommitSessionDeletion(
  { line, profile }: SshArchive,
  ids: string[],
  { home, rows }: SshSessionDeletionPlan,
  current: () => boolean,
): Promise<void> {
  const homeNow = await sshProfileHome(line, profile).catch(unavailable);
  // `current()` comes after the last wait, so nothing can change on this side between its answer
  // and the sending.
  if (homeNow !== home || !current()) throw new Error('session-deletion-scope-changed');
  // A rejection becomes an ordinary value here, matches none of the known replies and ends up as
  // the cause of the last error.
  const reply = await line.python(DELETION_PROGRAM, { home, ids, expected: rows }, COMMIT_MS).catch((error) => error);
  if (reply === 'changed') throw new Error('session-deletion-scope-changed');
  if (reply === 'not-written') throw new Error('session-deletion-ssh-not-written');
  // The line may have failed after the host committed, so this must not be treated as a failed
  // deletion that left everything in place.
  if (reply !== 'committed') throw new Error('session-deletion-ssh-result-unknown', { cause: reply });
}
