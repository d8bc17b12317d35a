/**
 * Some signs aren't meant for Markdown's reader. While it reads, others stand in their places, which it takes for
 * letters. No text may hold those itself.
 */
const SIGNS = '\\_*~[]<>&#+=-|';
const FIRST_STAND_IN = 0xfdd4;
const STAND_INS = /[\ufdd4-\ufde1]/g;
export const RESERVED = /[\ufdd0-\ufdef]/;

const hide = (text: string): string =>
  text.replace(/[\\_*~[\]<>&#+=|-]/g, (sign) => String.fromCharCode(FIRST_STAND_IN + SIGNS.indexOf(sign)));

/**
 * Chinese leaves no blank behind an address, and the reader takes all up to the next blank for its part. So a blank
 * stands there; its mark tells it from the writer's own.
 */
const END = ' \ufdd2';
/** Behind a bracket, a link or its definition has it whole. */
const ADDRESS =
  /(\]\(\s*|<|^ {0,3}\[[^\]\n]+\]:\s*)?\b(?:https?:\/\/|www\.)[^\s<>"‘’“”—…、。〈-】〔-〟！（），．：；？～]+/gm;
const CHINESE_MARK = /["‘’“”—…、。〈-】〔-〟！（），．：；？～]/;

export const withAddressEnds = (text: string): string =>
  text.replace(ADDRESS, (address, isLinks: string | undefined, at: number) =>
    isLinks === undefined && CHINESE_MARK.test(text[at + address.length] ?? '') ? address + END : address,
  );

export const CODE = /(?<![`\\])(`+)(?!`)[\s\S]*?(?<!`)\1(?!`)/g;
/** `C:\Users\me\.ssh`, `%TEMP%\_old`, `\\server\share`. One with each backslash doubled is left to the reader. */
const WINDOWS_PATH = /(?<![\w\\.])(?:(?:[a-z]:|%\w+%)\\(?!\\)|\.\.?\\(?=[\w.%-])|\\\\[\w.-]+\\(?!\\))[^\s<>"|`*]*/;
// Of TeX. No run reaches beyond the next beginning, so that thousands of them take no longer.
const BRACKETS = /(?<!\\)\\\[(?:\\[^[\]`]|[^\\`])+\\\]/;
const PARENTHESES = /(?<![\w/\\])\\\((?:\\[^()\n`]|[^\\\n`])+\\\)/;
const DOLLARS = /^[ \t]*\$\$[^$`]+\$\$/;
const EXACT = new RegExp(
  [CODE, WINDOWS_PATH, BRACKETS, PARENTHESES, DOLLARS].map((one) => one.source).join('|'),
  'gim',
);
/** A formula that is still being written. */
const OPEN_FORMULA =
  /(?:^[ \t]*(?:\\\[(?:\\[^[\]`]|[^\\`])+|\$\$[^$`]+)|(?<![\w/\\])\\\((?:\\[^()\n`]|[^\\\n`])+)\\?$(?![\s\S])/m;
/** Brackets without these are a writer's who kept them from becoming a link. */
const TEX = /\\[a-z\\,;:!{|]|[^\s\\]\^|(?<!\\)_(?:\{|\w\b)/i;
/** An empty line or a fence: so the sign before it began no formula. */
const NO_TEX = /\n[^\S\n]*\n|~~~/;

/** The sign that a formula begins with, or ends. */
const BOUND = /^\s*(?:\\[[(]|\$\$)|(?:\\[\])]|\$\$)$/g;

function hideTex(formula: string): string {
  const isTex = TEX.test(formula.replace(BOUND, '')) && !NO_TEX.test(formula);
  return isTex ? hide(formula) : formula;
}

/** `grows`: more of it is on its way. */
export function withStandIns(text: string, grows = false): string {
  const exact = text.replace(EXACT, (part) => {
    if (part.startsWith('`')) return part;
    return /^\s*(?:\\[[(]|\$\$)/.test(part) ? hideTex(part) : part.replace(/\\/g, hide);
  });
  return grows ? exact.replace(OPEN_FORMULA, hideTex) : exact;
}

const bringBack = (text: string): string =>
  text
    .replaceAll(END, '')
    .replaceAll(END.trim(), '')
    .replace(STAND_INS, (one) => SIGNS[one.charCodeAt(0) - FIRST_STAND_IN] ?? '');

interface Node {
  value?: string;
  url?: string;
  title?: string | null;
  alt?: string | null;
  children?: Node[];
}

/** A step for the Markdown reader: brings back what was written. */
export function dropStandIns() {
  function drop(node: Node): void {
    node.value &&= bringBack(node.value);
    node.url &&= bringBack(node.url.replaceAll(encodeURI(END), ''));
    node.title &&= bringBack(node.title);
    node.alt &&= bringBack(node.alt);
    node.children?.forEach(drop);
  }
  return drop;
}
