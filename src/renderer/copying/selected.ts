import type { Copied } from './copied.ts';
import { asWritten, element, htmlOf, type Part } from './parts.ts';

const ROWS = 'thead, tbody, tr';
const KEPT_AROUND = 'pre, code, table, ul, ol';
const WITHOUT_TEXT = '[hidden], svg, textarea, select, script, style';

/** What is selected in the page, as the reader sees it but without its look. */
export function copiedSelection(): Copied {
  const selection = getSelection();
  const text = selection?.toString() ?? '';
  if (!selection || !text) return { text: '' };
  const range = selection.getRangeAt(0);
  const common = range.commonAncestorContainer;
  const near = common instanceof Element ? common : common.parentElement;
  // Some rows of a table are still one, and lines of code keep their breaks.
  const whole =
    near?.closest(text.includes('\n') ? 'pre' : 'code') ?? (near?.matches(ROWS) ? near.closest('table') : near);
  if (!whole) return { text };
  return { text, html: htmlOf(whole.matches(KEPT_AROUND) ? partsOf(whole, range, false) : partsWithin(whole, range)) };
}

/** The browser itself would write the theme's colours and fonts along, which make black bars in a letter. */
export function copyWithoutLook(): void {
  addEventListener('copy', (event) => {
    if (event.defaultPrevented || isField(event.target)) return;
    const { text, html } = copiedSelection();
    if (!html) return;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', ON_WINDOWS ? text.replace(/\r?\n/g, '\r\n') : text);
    event.clipboardData?.setData('text/html', html);
  });
  addEventListener('dragstart', ({ dataTransfer, target }) => {
    const types = dataTransfer?.types ?? [];
    if (!types.includes('text/html') || types.includes('text/uri-list') || isField(target)) return; // no selected text
    const { html } = copiedSelection();
    if (html) dataTransfer?.setData('text/html', html);
  });
}

const ON_WINDOWS = /^win/i.test(navigator.platform);

const isField = (target: unknown) => target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

/** `inLine`: it stands among words, where nothing begins a line of its own. */
function partsOf(node: Element, range: Range, inLine: boolean): readonly Part[] {
  const { display, userSelect, visibility } = getComputedStyle(node);
  const isShown = display !== 'none' && userSelect !== 'none' && visibility === 'visible';
  if (!isShown || node.matches(WITHOUT_TEXT)) return [];
  const isPiece = inLine || display.startsWith('inline');
  const parts = partsWithin(node, range, isPiece);
  return element(node.localName, (name) => attributeOf(node, name), parts, isPiece ? '' : 'div');
}

const attributeOf = (node: Element, name: string) =>
  name === 'checked' ? (node as HTMLInputElement).checked : node.getAttribute(name);

function partsWithin(parent: Element, range: Range, inLine = false): Part[] {
  const keepsBlanks = !parent.closest('pre') && getComputedStyle(parent).whiteSpace.startsWith('pre');
  return [...parent.childNodes].flatMap((node) => {
    if (!range.intersectsNode(node)) return [];
    if (node instanceof Element) return partsOf(node, range, inLine);
    if (!(node instanceof Text)) return [];
    const end = node === range.endContainer ? range.endOffset : undefined;
    const text = node.data.slice(node === range.startContainer ? range.startOffset : 0, end);
    return keepsBlanks ? asWritten(text) : text ? [text] : [];
  });
}
