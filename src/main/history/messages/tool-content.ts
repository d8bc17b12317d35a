/*
 * Reads stored tool results piecewise, the text as a page from an offset and the images of a
 * structured result as parts of their own. The store is first asked for the form of the content,
 * which decides whether SQL cuts the text or the whole is decoded and cut here.
 */
import type { ImageAttachment } from '../../../shared/chat/attachment.ts';
import { type HistoryContentPage, takeHistoryContentPage } from '../../../shared/history/pages.ts';
import { jsonOf } from '../../../shared/record.ts';
import {
  PLAIN_TEXT_SLICE_SQL,
  STRUCTURED_IMAGES_SQL,
  STRUCTURED_TEXT_SLICE_SQL,
  TOOL_CONTENT_FORM_SQL,
  TOOL_ROW_SQL,
} from '../sql/index.ts';
import type { Store } from '../store.ts';
import { decodeContent, imageAttachments } from './content.ts';

/** A page of a stored tool result, cut inside the store. Empty when there is no such result. */
export function readToolContentPage(
  db: Store,
  sessionId: string,
  messageId: number,
  offset: number,
): HistoryContentPage {
  // A negative or fractional offset isn't echoed but answered with 0; the other empty answers keep
  // the caller's.
  if (!isPosition(offset)) return { text: '', offset: 0, hasMore: false };
  if (!sessionId.trim() || !isPosition(messageId)) return { text: '', offset, hasMore: false };
  const row = { session: sessionId, message: messageId };
  const form = db.prepare(TOOL_CONTENT_FORM_SQL).get(row);
  if (!form) return { text: '', offset, hasMore: false };
  if (!form.cuttable) return takeHistoryContentPage(readWhole(db, row), offset);
  const sql = form.structured ? STRUCTURED_TEXT_SLICE_SQL : PLAIN_TEXT_SLICE_SQL;
  const window = db.prepare(sql).get({ ...row, offset }) as { text: string | null };
  // The window already begins at `offset`, so the helper cuts from its start, and the true offset
  // is put back over the helper's.
  return { ...takeHistoryContentPage(window.text ?? ''), offset };
}

/** The images of a structured tool result, without its text. */
export function readStructuredToolAttachments(db: Store, sessionId: string, messageId: number): ImageAttachment[] {
  const rows = db.prepare(STRUCTURED_IMAGES_SQL).all({ session: sessionId, message: messageId }) as { part: string }[];
  const parts = rows.map((row) => jsonOf(row.part)).filter((part) => part !== undefined);
  return imageAttachments(parts, messageId);
}

/**
 * The caller must have found the row before, since destructuring a missing one throws.
 */
function readWhole(db: Store, row: { session: string; message: number }): string {
  const { content } = db.prepare(`SELECT content ${TOOL_ROW_SQL}`).get(row) as { content: string };
  return decodeContent(content, row.message).text;
}

const isPosition = (value: number): boolean => Number.isSafeInteger(value) && value >= 0;
