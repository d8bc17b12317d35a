/*
 * Builds the dialog window for a question with buttons. Its page answers with the index of the
 * clicked button, counted in the order of `buttons`, so the caller has to keep that order in mind
 * when reading the result.
 */
import type { Question } from '../types.ts';
import type { DialogWindow } from './dialog-window.ts';
import { dialogPage, escapeHtml } from './markup.ts';

/** Message, detail and a row of buttons. Escape and closing the window count as null. */
export function questionDialog(title: string, { message, detail, buttons, ...chosen }: Question): DialogWindow {
  // This button gets the focus; without a `default` it is the first.
  const main = chosen.default ?? 0;
  const row = buttons.map((label, index) => {
    const marks = index === main ? ' class=primary autofocus' : '';
    return `<button${marks}>${escapeHtml(label)}</button>`;
  });
  const text = `<h1>${escapeHtml(message)}</h1>${detail ? `<p>${escapeHtml(detail)}</p>` : ''}`;
  return {
    html: dialogPage(title, `${text}<footer>${row.join('')}</footer>`),
    width: 440,
    height: 170,
    script: `
      for (const [index, button] of document.querySelectorAll('button').entries()) button.onclick = () => answer(index);
      onkeydown = ({ key }) => { if (key === 'Escape') answer(null); };`,
  };
}
