import { answerIn, QUESTION_TOOL } from '../../../shared/chat/question.ts';
import { parseHistoryImageEnvelope } from '../../../shared/history/images.ts';

/** How a prompt names a file: with its text, or by a path, where the engine puts the time before its own copy's name. */
const FILE_LINE =
  /^(?:<file name="(.*)" mime=".*">|<\/file>|@(?:file|folder):(["'`]?)(.+)\2|\[Attached (?:file|folder): (.+)\])$/gm;
const FOLDERS = /^.*[\\/](?=.)(?:\d{16,}-)?/;
const MARKS = ['@image:', '@file:', '@folder:', '[Attached ', '<file name='];

/** Condition: the chat shows something else than the content of this message, of the alias `m`. */
export const isShownOtherwiseSql = `CASE m.role WHEN 'tool' THEN m.tool_name = '${QUESTION_TOOL}'
  WHEN 'user' THEN ${MARKS.map((mark) => `instr(m.content, '${mark}') > 0`).join(' OR ')} END`;

/** What the chat shows of a message's text: no paths of pictures, of a file its name, and of an answer its words. */
export function shownText(role: unknown, tool: unknown, text: string): string {
  if (tool === QUESTION_TOOL) return answerIn(text) ?? '';
  if (role !== 'user') return text;
  const { caption } = parseHistoryImageEnvelope(text) ?? { caption: text };
  return caption.replace(FILE_LINE, (_, name = '', _quote, path = name, attached = path) =>
    attached.replace(FOLDERS, ''),
  );
}
