import { asWritten, htmlOf, type Part } from './parts.ts';
import { plainTextOf } from './plain-text.ts';

/** A text for the clipboard. Programs that know headings, lists and tables take the HTML. */
export interface Copied {
  text: string;
  html?: string;
}

export function putOnClipboard({ text, html }: Copied): Promise<void> {
  return html ? window.ostrelAPI.copyToClipboard(text, html) : window.ostrelAPI.copyToClipboard(text);
}

export const copiedParts = (parts: readonly Part[]): Copied => ({ text: plainTextOf(parts), html: htmlOf(parts) });

/** What somebody typed, with each of its signs. */
export const copiedAsTyped = (text: string): Copied => ({ text, html: htmlOf([{ tag: 'p', parts: asWritten(text) }]) });

/** The browser reads all HTML through before it takes it, and the window stands still meanwhile. */
const LONGEST_HTML = 500_000;

/** One below the other. */
export function copiedTogether(texts: readonly Copied[]): Copied {
  const text = texts.map((one) => one.text).join('\n\n');
  const html = texts.map((one) => one.html).join('');
  return html.length > LONGEST_HTML ? { text } : { text, html };
}
