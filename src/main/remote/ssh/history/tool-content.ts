import { type HistoryContentPage, takeHistoryContentPage } from '../../../../shared/history/pages.ts';
import { decodeContent, historySql } from '../../../history/index.ts';
import { readSshArchive, type SshArchive } from './archive.ts';
import { SSH_HISTORY_LINEAGE } from './lineage.ts';
import { literal, readingStore } from './program.ts';

/** A page and one character more; or all of the rare content that SQL can't cut. */
export type ToolWindow = { text: string | null } | { content: string | null };

/** Gives a reading program `tool_window`, which is None when the session has no such result. */
export const SSH_TOOL_WINDOW = `
def tool_window(session, message, offset):
    row = {"session": session, "message": message, "offset": offset}
    form = db.execute(${literal(historySql.TOOL_CONTENT_FORM_SQL)}, row).fetchone()
    if not form:
        return None
    # Several parts are joined by a window function.
    if not form["cuttable"] or (form["structured"] and sqlite3.sqlite_version_info < (3, 25)):
        return db.execute(${literal(`SELECT content ${historySql.TOOL_ROW_SQL}`)}, row).fetchone()
    if form["structured"]:
        return db.execute(${literal(historySql.STRUCTURED_TEXT_SLICE_SQL)}, row).fetchone()
    return db.execute(${literal(historySql.PLAIN_TEXT_SLICE_SQL)}, row).fetchone()
`;

/** The named session comes first: its conversation may have been compressed since the result was shown. */
const PAGE_PROGRAM = `${readingStore('None')}${SSH_HISTORY_LINEAGE}${SSH_TOOL_WINDOW}
window = lambda session: tool_window(session, asked["messageId"], asked["offset"])
answer(window(asked["sessionId"]) or window(resolve_history_session(asked["sessionId"])))
`;

export function pageOfWindow(window: ToolWindow | null, messageId: number, offset: number): HistoryContentPage {
  if (window && 'content' in window)
    return takeHistoryContentPage(decodeContent(window.content ?? '', messageId).text, offset);
  return { ...takeHistoryContentPage(window?.text ?? ''), offset };
}

/** The page of a long tool result that begins at the code point `from`. Empty when there is no such result. */
export async function sshGetSessionMessageContentPage(
  archive: SshArchive,
  sessionId: string,
  messageId: number,
  from: number,
): Promise<HistoryContentPage> {
  const offset = Number.isSafeInteger(from) ? Math.max(0, from) : 0;
  const window = await readSshArchive<ToolWindow | null>(archive, PAGE_PROGRAM, { sessionId, messageId, offset });
  return pageOfWindow(window, messageId, offset);
}
