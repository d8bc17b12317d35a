/** Global names in the dialog's own world: the way to the main process, and back. */
export const TELL = '__quorvelTell';
export const REPLY = '__quorvelReply';

/** Runs beside the dialog's page: gives `script` its `answer` and `ask`, and makes the window behave like a dialog. */
export function dialogScript(script: string): string {
  return `{
const waiting = new Map();
const answer = (value) => ${TELL}(JSON.stringify({ answer: value }));
const ask = (value) => new Promise((done) => {
  waiting.set(waiting.size, done);
  ${TELL}(JSON.stringify({ id: waiting.size - 1, ask: value }));
});
globalThis.${REPLY} = ({ id, value }) => waiting.get(id)(value);
${KEEP_BROWSER_OUT}
${FIT}
addEventListener('DOMContentLoaded', () => {
  ${script}
  fit();
  addEventListener('resize', fit, { once: true }); // without its scroll bar the text may need other lines
});
}`;
}

/** The browser's keys and menu would reload, print or save the dialog. On a Mac, Ctrl moves in a text. */
const KEEP_BROWSER_OUT = `
addEventListener('keydown', (event) => {
  const letter = /^[a-z]$/i.test(event.key) ? event.key : event.code.replace('Key', '');
  const taken = (/mac/i.test(navigator.platform) ? event.metaKey : event.ctrlKey) && /^[bdfghjklnoprstu]$/i.test(letter);
  if (taken || /^(F[1-9]|Browser)/.test(event.key)) event.preventDefault();
});
addEventListener('contextmenu', (event) => { if (!event.target.matches('input')) event.preventDefault(); });`;

/** As high as the text, as far as the screen allows, and still over the middle of the main window. */
const FIT = `
const fit = () => {
  const zoom = outerWidth / innerWidth;
  const height = Math.min(document.documentElement.scrollHeight * zoom, screen.availHeight * 0.8);
  const growth = Math.ceil(height - innerHeight * zoom);
  if (growth <= 0) return;
  const lowest = screen.availTop + screen.availHeight - height - 40; // room for the frame
  moveTo(screenX, Math.max(screen.availTop + 40, Math.min(screenY - growth / 3, lowest)));
  resizeBy(0, growth);
};`;
