/*
 * Reads the messages of one conversation from an SSH host, whole or as a slice that ends at a
 * cursor. The program there finds the session, walks its messages from the newest back and cuts
 * long tool results to a first page. `sshGetSessionMessages` then expands the rows, fills in
 * pictures and lays local overlays over the items. One image room runs through all of it: it
 * starts from the cursor, limits the host's reading and goes on into the next cursor.
 */
import type {
  EarlierSlice,
  HistoryContentSource,
  HistoryCursor,
  HistorySlice,
} from '../../../../shared/history/items.ts';
import { HISTORY_CONTENT_PAGE_CHARS } from '../../../../shared/history/pages.ts';
import {
  applySessionLocalOverlays,
  CONTENT_JSON_PREFIX,
  createImageRoom,
  expandRowsToHistory,
  historySql,
  imageAttachments,
  LONGEST_TURN,
  MESSAGE_BYTES,
  overlaysWithin,
  SLICE_BYTES,
  type StoredMessageRow,
  type ToolContentPreview,
} from '../../../history/index.ts';
import { type createPictureKeeper, hydrateRemotePromptImageAttachments } from '../../prompt-images.ts';
import { sshReadImage } from '../project-files.ts';
import { readSshArchive, type SshArchive } from './archive.ts';
import { SSH_HISTORY_LINEAGE } from './lineage.ts';
import { literal, readingStore } from './program.ts';
import { pageOfWindow, SSH_TOOL_WINDOW, type ToolWindow } from './tool-content.ts';

/**
 * Measured in bytes against a limit in characters: text with many multi-byte characters may count
 * as long early, but none that exceeds a page is missed.
 */
const IS_LONG = `(role = 'tool' AND length(CAST(content AS BLOB)) > ${HISTORY_CONTENT_PAGE_CHARS})`;
const SHOWN = `FROM messages WHERE session_id = :session AND role IN ('user', 'assistant', 'tool')
  AND (:end IS NULL OR id < :end)`;

/**
 * Fetched by id, one message at a time, so that a slice can stop before the content of older
 * messages is read.
 */
const ROW_SQL = `
  SELECT id, role, timestamp, ${historySql.boundedContentSql(IS_LONG)} AS content, 1 AS tool_content_bounded,
    CASE WHEN ${IS_LONG} THEN ${historySql.TOOL_OUTCOME_SQL} END AS tool_outcome,
    tool_call_id, tool_calls, tool_name, reasoning, reasoning_content, reasoning_details, display_kind, display_metadata
  FROM messages WHERE id = ?`;

/** Reads from the end: the latest messages make the slice, and get the room for images. */
const MESSAGES_PROGRAM = `${readingStore('None')}${SSH_HISTORY_LINEAGE}${SSH_TOOL_WINDOW}
session = (session_before if asked["before"] else resolve_history_session)(asked["sessionId"])
ids = [row["id"] for row in db.execute(${literal(`SELECT id ${SHOWN} ORDER BY id`)}, dict(asked, session=session))]
rows, size, room = [], 0, asked["imageRoom"]
while ids:
    row = db.execute(${literal(ROW_SQL)}, [ids.pop()]).fetchone()
    if row["role"] == "tool" and row["content"] == ${literal(CONTENT_JSON_PREFIX)}:
        row["window"], row["images"] = tool_window(session, row["id"], 0), []
        if room > 0:
            for image in db.execute(${literal(historySql.STRUCTURED_IMAGES_SQL)}, {"session": session, "message": row["id"]}):
                room -= len(image["part"])
                row["images"].append(json.loads(image["part"]))
    rows.append(row)
    size += len(json.dumps(row)) + ${MESSAGE_BYTES}
    asks = row["role"] == "user" and not row["display_kind"]
    if asked["sliced"] and size >= ${SLICE_BYTES} * (1 if asks else ${LONGEST_TURN}):
        break
known = rows or db.execute("SELECT 1 FROM sessions WHERE id = ?", [session]).fetchone()
answer({"session": session, "rows": rows[::-1], "oldestUnread": ids[0] if ids else None, "isKnown": bool(known)})
`;

interface Stored {
  /** Where the conversation that was asked for has got to. */
  session: string;
  /**
   * Oldest first, though they were read from the end. A slice stops at a typed user message once
   * it has `SLICE_BYTES`; inside a turn it goes on until `LONGEST_TURN` times that, so turns are
   * seldom split.
   */
  rows: (StoredMessageRow & { window?: ToolWindow; images?: unknown[] })[];
  /** The id of its first message, when that isn't among the rows. */
  oldestUnread: number | null;
  /**
   * Tells a session without messages from one that the store doesn't have.
   */
  isKnown: boolean;
}

export interface MessagesRequest {
  sessionId: string;
  /** What long tool results name for their further pages. */
  source: HistoryContentSource;
  /** The session is meant that the conversation had before this one. */
  before?: boolean;
  /** Only the newest turns, or those before `from`. */
  sliced?: boolean;
  from?: HistoryCursor;
}

/** A conversation as the page shows it. The host only picks and cuts rows: what they mean is decided as for a local store. */
export async function sshGetSessionMessages(
  archive: SshArchive,
  request: MessagesRequest,
  keepPictures: ReturnType<typeof createPictureKeeper>,
): Promise<HistorySlice & Partial<EarlierSlice>> {
  const { sessionId, source, before = false, sliced = false, from } = request;
  const room = createImageRoom(from?.imageRoom);
  const asked = { sessionId, before, sliced, end: from?.id ?? null, imageRoom: room.left() };
  const stored = await readSshArchive<Stored | null>(archive, MESSAGES_PROGRAM, asked);
  // Without a store, or with no such session, the conversation is lost; a known one is merely
  // empty. Neither answer has a `sessionId`, which the handler for earlier slices turns into null.
  if (!stored?.rows[0]) return { items: [], ...(!stored?.isKnown && { isLost: true }) };

  const { session, rows, oldestUnread } = stored;
  const expanded = expandRowsToHistory(rows, session, source, previewsOf(rows));
  const readImage = keepPictures([source, session], (path) => sshReadImage(archive.line, path));
  // Has to end before the answer is built, since the cursor there takes what `room` has left.
  const items = await hydrateRemotePromptImageAttachments(expanded, readImage, room);
  const first = oldestUnread === null ? undefined : { id: stored.rows[0].id, time: stored.rows[0].timestamp };
  const ids = rows.map((row) => row.id);
  // If the store has messages 1 to 9 and 5 to 9 were read, `oldestUnread` is 1 and `first.id` is
  // 5, so 1 to 4 are unread. With everything read, the fallbacks make this false for every id.
  const isUnread = (id: number) => id >= (oldestUnread ?? Infinity) && id < (first?.id ?? 0);
  return {
    sessionId: session,
    items: applySessionLocalOverlays(before ? session : sessionId, items, archive.profile, (all) =>
      overlaysWithin(all, { first, end: from }, ids, isUnread),
    ),
    ...(first && { earlier: { ...first, imageRoom: room.left() } }),
  };
}

/**
 * First pages of the long results, by message id; rows without a window get no entry.
 */
function previewsOf(rows: Stored['rows']): Map<number, ToolContentPreview> {
  const previews = new Map<number, ToolContentPreview>();
  for (const { id, window, images = [] } of rows) {
    if (window) previews.set(id, { page: pageOfWindow(window, id, 0), attachments: imageAttachments(images, id) });
  }
  return previews;
}
