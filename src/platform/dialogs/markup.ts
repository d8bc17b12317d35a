/** Texts for HTML, whatever they hold. */
export function escapeHtml(text: string): string {
  // Each of the five characters becomes a numeric reference, so an ampersand (code 38) turns into
  // `&#38;`. Both quotes are among them because the result also goes into quoted attributes, as in
  // the path list's `aria-label`. It is a single pass, so the ampersand of a reference just
  // written isn't escaped again.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

const STYLE = `
  html { color-scheme: light dark; }
  body {
    display: flex; flex-direction: column; gap: 8px; box-sizing: border-box; min-height: 100vh; margin: 0; padding: 20px;
    font: 13px/20px system-ui, "Noto Sans CJK SC", sans-serif; cursor: default; overflow-wrap: anywhere;
    background: light-dark(#fff, #272623); color: light-dark(#1f1e1b, #e9e8e5);
  }
  h1, p { margin: 0; white-space: pre-wrap; }
  h1 { font-size: 15px; line-height: 22px; font-weight: 600; }
  p { color: light-dark(#575550, #b3b1ac); }
  footer {
    display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin: auto 0 -20px; padding: 12px 0 20px;
    position: sticky; bottom: 0; background: inherit; /* a text too long for the screen scrolls behind the buttons */
  }
  button, input {
    box-sizing: border-box; min-height: 32px; padding: 0 12px; font: inherit; color: inherit;
    border: 1px solid light-dark(#1f1e1b38, #e9e8e538); border-radius: 7px; background: light-dark(#fff, #272623);
  }
  button { font-weight: 500; }
  button:hover { background: light-dark(#f4f4f3, #31302d); }
  button.primary { border-color: transparent; background: light-dark(#0c6c80, #72c7d5); color: light-dark(#fff, #0d2429); }
  :focus-visible { outline: 2px solid light-dark(#0c6c80, #72c7d5); outline-offset: 2px; }
`;

/** A page of a dialog in the look of the application. `body` is markup. */
export function dialogPage(title: string, body: string, style = ''): string {
  // Only the title is escaped here. `body` and `style` go in as they are, so callers must escape
  // the texts they put into them. `style` comes after the shared rules and wins where both set the
  // same property with equal weight.
  return `<!doctype html><meta charset=utf-8><title>${escapeHtml(title)}</title><style>${STYLE}${style}</style>${body}`;
}
