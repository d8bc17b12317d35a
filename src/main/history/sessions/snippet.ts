const BEFORE = 40;
const AFTER = 160;
const LETTER = String.raw`[\p{L}\p{N}\p{M}\p{Co}]`;
const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;

/** The part of a text where the query is found as it stands, marked; '' when it isn't there. */
export const excerpt = (text: string, query: string): string => around(text, new RegExp(RegExp.escape(query), 'iu'));

/** The part of a text where the first of the words begins, with all of them marked; '' when there is none. */
export function excerptWords(text: string, words: readonly string[]): string {
  const patterns = words.map(wordPattern).filter((pattern) => pattern !== '');
  if (patterns.length === 0) return '';
  const pattern = new RegExp(patterns.join('|'), 'giu');
  return around(text.normalize('NFD'), pattern).normalize('NFC');
}

/** True for a word of a script without blanks between the words, which may therefore begin anywhere. */
export const isUnspaced = (word: string): boolean => UNSPACED.test(word);

/** False for a word of which the store's full-text index would know too little: "C++" is but a "c" to it. */
export const isTelling = (word: string): boolean => (word.match(/[\p{L}\p{N}\p{Co}]/gu) ?? []).length >= 3;

/**
 * A word as the store's full-text index finds it: whatever its accents, and with any signs between its parts. A short one
 * has the signs around it, too.
 */
function wordPattern(word: string): string {
  const plain = word.normalize('NFD').replace(/\p{M}/gu, '');
  const parts = plain.match(/[\p{L}\p{N}\p{Co}]+/gu) ?? [];
  const letters = parts.map((part) => [...part].join(String.raw`\p{M}*`)).join(String.raw`[^\p{L}\p{N}\p{Co}]+`);
  if (letters === '' || isUnspaced(word)) return letters;
  const [lead = '', trail = ''] = isTelling(word)
    ? []
    : plain.split(/[\p{L}\p{N}\p{Co}].*[\p{L}\p{N}\p{Co}]|[\p{L}\p{N}\p{Co}]/u);
  return `${lead ? RegExp.escape(lead) : `(?<!${LETTER})`}${letters}${RegExp.escape(trail)}${LETTER}*`;
}

function around(text: string, pattern: RegExp): string {
  const match = pattern.exec(text);
  if (!match) return '';
  const from = Math.max(0, match.index - BEFORE);
  const to = Math.min(text.length, match.index + match[0].length + AFTER);
  // A half of a character at the edge goes.
  const lead = text.slice(from, match.index).replace(/^[\udc00-\udfff]/, '');
  const rest = text.slice(match.index, to).replace(/[\ud800-\udbff]$/, '');
  pattern.lastIndex = 0;
  return `${from > 0 ? '...' : ''}${lead}${rest.replace(pattern, '<<$&>>')}${to < text.length ? '...' : ''}`;
}

/** The snippet of a conversation whose title or id was found. */
export const highlightSessionMatch = (title: string | null, sessionId: string, query: string): string =>
  excerpt(title ?? '', query) || excerpt(sessionId, query);
