/** Chinese and Japanese set no blank between characters, nor after their stops, which bring room of their own. */
const NO_GAP = /^ |[\u3000-\u303f\uff00-\uff60] .?$|[\p{sc=Han}\p{sc=Kana}] [\p{sc=Han}\p{sc=Kana}]$/u;

/** What stands between a text and the next one. */
export const gapAfter = (text: string, next = ''): string => (NO_GAP.test(`${text} ${next.slice(0, 1)}`) ? '' : ' ');

/** Sentences or words in a row, as their language sets them; what is empty is left out. */
export const joined = (...texts: (string | false | undefined)[]): string =>
  texts.flatMap((text) => text || []).reduce((all, next) => all + gapAfter(all, next) + next, '');
