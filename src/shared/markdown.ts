/** Nobody shows more of it as one line, and a text may have megabytes. */
const LOOKED_AT = 2_000;
const CODE = /(?<!`)(`+)(?!`)(.+?)(?<!`)\1(?!`)/g;
/** The marks of headings, quotes and lists. Inside a line they look the same, since line breaks may be gone already. */
const BLOCK_MARK = /^(?:[-+*>] +)+|(?<=^| )#{1,6}(?= )/g;
/** The lines of a quotation. */
const QUOTE_MARK = /^[ \t]*(?:>[ \t]?)+/gm;
/** The row of a table, without its outer marks; of the line below the heads nothing is left. */
const TABLE_ROW = /^[ \t]*\|(?:[ \t:|-]*|(.*?))\|?[ \t]*$/gm;
const LINK = /(?<![\w)\]])!?\[([^[\]]*)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?: +"[^"]*")?\)/g;
/** Not within or before a word, where they are part of a name or a sum: `*args`, `read_config`, `2*3*4`. */
const EMPHASIS = /(?<![\w)\]\\*~])(\*{1,3}|_{1,3}|~~)(?![\s*_~./])(.+?)(?<![\s*])\1(?![\w(*~])/g;
/** Also emphasis by the letter, but people who write it mean the name. */
const DUNDER = /^__[a-z]\w*__$/;

const withoutEmphasis = (text: string): string =>
  text.replace(EMPHASIS, (whole, _marks, words) => (DUNDER.test(whole) ? whole : withoutEmphasis(words)));

/** The words of a text in Markdown, as one line. Signs that belong to names stay. */
export function withoutMarkdown(text: string): string {
  const codes: string[] = [];
  const marked = text
    .slice(0, LOOKED_AT)
    .replace(QUOTE_MARK, '')
    .replace(TABLE_ROW, (_, cells = '') => cells.replaceAll('|', ' '))
    .replace(/[\s\ue000]+/g, ' ')
    .replace(CODE, (_, _marks, code) => `\ue000${codes.push(code.trim()) - 1}\ue000`)
    .replace(/`{3,}/g, '')
    .replace(BLOCK_MARK, '')
    .replace(LINK, '$1');
  return withoutEmphasis(marked)
    .replace(/\ue000(\d+)\ue000/g, (_, index) => codes[index] ?? '')
    .replace(/ +/g, ' ')
    .trim();
}
