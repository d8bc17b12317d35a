/*
 * Builds the HTML of a notice, with a title, a text and one button in a form that asks for the
 * page again.
 */
import { dialogPage, escapeHtml } from '../dialogs/markup.ts';
import type { WindowNotice } from '../types.ts';

export const NOTICE_POLICY = "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'self'";

const STYLE = `
  body { justify-content: center; max-width: 480px; margin: 0 auto; }
  footer { justify-content: flex-start; margin: 8px 0 0; padding: 0; position: static; }`;

/** A page that needs no script, since scripts may be what failed. Its button loads the application's page. */
export function noticePage({ title, text, again }: WindowNotice, query: Record<string, string> = {}): string {
  // Submitting the form replaces the address's query with its fields, so the query travels in
  // hidden ones: { from: 'trial' } comes back as ?from=trial.
  const values = Object.entries(query).map(
    ([name, value]) => `<input type=hidden name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
  );
  const button = `<button class=primary autofocus>${escapeHtml(again)}</button>`;
  return dialogPage(
    title,
    `<h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p><footer><form>${values.join('')}${button}</form></footer>`,
    STYLE,
  );
}
