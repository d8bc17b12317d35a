/** What can't be seen, or turns the text around it: with these a command could read as another one. */
const UNSEEN =
  /(?![\t\n]|\r\n)[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}\xad\u115f\u1160\u180e\u200b\u2060-\u2064\u2800\u3164\ufeff\uffa0\u{e0000}-\u{e007f}]/gu;

export const spelledOut = (text: string): string =>
  text.replace(UNSEEN, (sign) => `\\u${(sign.codePointAt(0) ?? 0).toString(16).padStart(4, '0')}`);

/** Of a key or an address: pages and messengers put such signs into what is copied from them. */
export const withoutUnseen = (text: string): string => text.replace(UNSEEN, '');

/** The address of a machine as it was meant: Chinese input methods write "：" and "。" in it. */
export const plainAddress = (typed: string): string =>
  withoutUnseen(typed).normalize('NFKC').replaceAll('。', '.').trim();
