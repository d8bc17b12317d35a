import { say } from '../words.ts';
import { stripMarkdownTables } from './tables.ts';

const CJK = '\u3000-\u303f\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff00-\uffef';
const CJK_CHAR_RE = new RegExp(`[${CJK}]`);
const FENCED_CODE_RE = /```[\s\S]*?(?:```|$)/g;
const THINKING_PREFIX_RE = /^\s*(?:thinking|思考中)[.:：]*\s*/i;
const MARKDOWN_LINK_RE = /\[([^\]]+)\]\([^)]+\)/g;
const INLINE_CODE_RE = /`([^`]+)`/g;
/** Chinese sets no blank after an address, so its first character ends one too. */
const URL_RE = new RegExp(`\\bhttps?://[^\\s${CJK}]+`, 'gi');
const EMOJI_RE = /(?:[\u{1f000}-\u{1faff}\u2600-\u27bf\u{e0020}-\u{e007f}]|\ufe0f|\u200d)+/gu;
const PUNCTUATED_PARAGRAPH_BREAK_RE = /([.!?。！？；…][*_~`>"'’”)}\]）」』]*)[ \t]*\n{2,}[ \t]*/g;
const PARAGRAPH_BREAK_RE = /[ \t]*\n{2,}[ \t]*/g;
const SOFT_BREAK_RE = /[ \t]*\n[ \t]*/g;

/** What of a reply in Markdown is read aloud, as one line. Each step relies on those before it. */
export function sanitizeTextForSpeech(markdown: string): string {
  return normalizeLineBreaks(stripMarkdownTables(markdown))
    .replace(FENCED_CODE_RE, say('speech.codeBlock'))
    .replace(THINKING_PREFIX_RE, ' ')
    .replace(MARKDOWN_LINK_RE, '$1')
    .replace(INLINE_CODE_RE, '$1')
    .replace(URL_RE, say('speech.link'))
    .replace(EMOJI_RE, ' ')
    .replace(/^#{1,6}\s+/, '')
    .replace(/[*_~>#]/g, '')
    .replace(/^\s*[-+]\s+/, '')
    .replace(/[ \t]{2,}/g, ' ')
    .trim();
}

/** A paragraph's end becomes a sentence's; a line's end becomes a blank, except within Chinese. */
function normalizeLineBreaks(text: string): string {
  const before = (whole: string, at: number) => whole.slice(0, at).trimEnd().at(-1) ?? '';
  const after = (whole: string, at: number) => whole.slice(at).trimStart().at(0) ?? '';
  return text
    .replace(/(\p{L})-\n(?=\p{L})/gu, '$1')
    .replace(PUNCTUATED_PARAGRAPH_BREAK_RE, '$1 ')
    .replace(PARAGRAPH_BREAK_RE, (_, at, whole) => {
      const last = before(whole, at);
      return last && (CJK_CHAR_RE.test(last) ? '。' : '. ');
    })
    .replace(SOFT_BREAK_RE, (_, at, whole) =>
      CJK_CHAR_RE.test(before(whole, at)) && CJK_CHAR_RE.test(after(whole, at)) ? '' : ' ',
    );
}
