/**
 * Some signs aren't meant for Markdown's reader. While it reads, others stand in their places, which it takes for
 * letters. In code they do no harm either, since all come back.
 */
const SIGNS = '\\_*~[]<>&#+=-';
const FIRST_STAND_IN = 0xfdd4;
const STAND_INS = /[\ufdd4-\ufde0]/g;

const hide = (text: string): string =>
  text.replace(/[\\_*~[\]<>&#+=-]/g, (sign) => String.fromCharCode(FIRST_STAND_IN + SIGNS.indexOf(sign)));

/**
 * Chinese leaves no blank behind an address, and the reader takes all up to the next blank for its part. So a blank
 * stands there; its mark tells it from the writer's own.
 */
const END = ' \ufdd2';
const BEFORE_CHINESE_MARK =
  /(?<!\]\(\s*|<)\b(?:https?:\/\/|www\.)[^\s<>"‘’“”—…、。〈-】〔-〟！（），．：；？～]+(?=["‘’“”—…、。〈-】〔-〟！（），．：；？～])/g;

/** In TeX, up to its end or, while it is being written, that of the text. */
const FORMULA = /\\\[[\s\S]+?(?:\\\]|$(?![\s\S]))|\\\([^\n]+?(?:\\\)|$)|^[ \t]*\$\$[^$]+(?:\$\$|$(?![\s\S]))/gm;
/** Brackets without these are a writer's who kept them from becoming a link. */
const TEX = /[\\^_]/;
/** `C:\Users\me\.ssh`, `%TEMP%\_old`, `\\server\share`. One with each backslash doubled is left to the reader. */
const WINDOWS_PATH = /(?<![\w\\])(?:(?:[a-z]:|%\w+%|\.\.?)\\|\\\\[\w.-]+\\)(?!\\)[^\s<>"|`*]*/gi;

export const withAddressEnds = (text: string): string => text.replace(BEFORE_CHINESE_MARK, `$&${END}`);

export const withStandIns = (text: string): string =>
  text
    .replace(FORMULA, (formula) => (TEX.test(formula.trim().slice(2, -2)) ? hide(formula) : formula))
    .replace(WINDOWS_PATH, (path) => path.replace(/\\/g, hide));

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
