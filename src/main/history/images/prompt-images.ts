import { type ChatAttachment, type ImageAttachment, isStoredPicture } from '../../../shared/chat/attachment.ts';
import { jsonOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import type { Store } from '../store.ts';
import { keepInStore } from '../when-free.ts';

const TABLE = 'desktop_message_attachments';
/** How far back the message of a prompt that was just sent may lie: others may have been queued behind it. */
const RECENT_MESSAGES = 20;
/** In seconds. The engine may read the clock more coarsely. */
const CLOCK_SLACK = 0.05;

/** The images sent with a conversation's prompts, by the id of the stored message. */
export function loadPromptImageAttachments(
  db: Store,
  sessionId: string,
  messageIds?: readonly number[],
): Map<number, ImageAttachment[]> {
  if (!hasTable(db, TABLE)) return new Map();
  const rows = db
    .prepare(`SELECT message_id, attachments_json FROM ${TABLE}
    WHERE session_id = :sessionId AND (:ids IS NULL OR message_id IN (SELECT value FROM json_each(:ids)))`)
    .all({ sessionId, ids: messageIds ? JSON.stringify(messageIds) : null });
  return new Map(
    rows.flatMap((row) => {
      const images = jsonOf(String(row.attachments_json));
      return Array.isArray(images) ? [[Number(row.message_id), images.filter(isStoredPicture)]] : [];
    }),
  );
}

export function ensurePromptImageTable(db: Store): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (
    session_id TEXT NOT NULL, message_id INTEGER NOT NULL, attachments_json TEXT NOT NULL,
    PRIMARY KEY (session_id, message_id))`);
}

/** Remembers the images of a prompt that the engine has stored without them since `sentAt`, in Unix seconds. */
export async function persistPromptImageAttachments(
  sessionId: string,
  { text, attachments, sentAt }: { text: string; attachments: readonly ChatAttachment[]; sentAt: number },
  profile: string,
): Promise<void> {
  const images = attachments.filter((attachment) => attachment.kind === 'image');
  if (images.length === 0) return;
  await keepInStore(profile, (db) => {
    const messageId = findPrompt(db, sessionId, text, sentAt);
    if (messageId === undefined) return;
    ensurePromptImageTable(db);
    db.prepare(`INSERT OR REPLACE INTO ${TABLE} (session_id, message_id, attachments_json) VALUES (?, ?, ?)`).run(
      sessionId,
      messageId,
      JSON.stringify(images),
    );
  });
}

export function deletePromptImageAttachments(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, TABLE, sessionIds);
}

/** The engine may have put text of its own around the prompt's, and keep times in whole seconds. */
function findPrompt(db: Store, sessionId: string, text: string, sentAt: number): number | undefined {
  const row = db
    .prepare(`
      SELECT id FROM (SELECT id, content FROM messages WHERE session_id = ? AND role = 'user' AND timestamp >= ?
        ORDER BY timestamp DESC, id DESC LIMIT ${RECENT_MESSAGES})
      WHERE instr(content, ?) > 0 LIMIT 1`)
    .get(sessionId, Math.floor(sentAt - CLOCK_SLACK), text.trim());
  return row && Number(row.id);
}
