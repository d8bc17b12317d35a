/*
 * Lets the user pick an element in the previewed page and reports it through the page's console.
 * `INSPECTOR_SCRIPT` is the source of `inspect` called with both markers; it outlines the element
 * under the pointer until a click or Escape. Either one logs a single marked message and then
 * removes the listeners and the outline. A picked element follows its marker as JSON, in the shape
 * that `parseInspectResult` checks.
 */
import { isRecord } from '../../../shared/record.ts';

export const RESULT_MARKER = '__OSTREL_INSPECT_RESULT__:';
export const CANCEL_MARKER = '__OSTREL_INSPECT_CANCELLED__';

export interface InspectResult {
  tagName: string;
  id: string;
  className: string;
  outerHTML: string;
}

/** Null unless the text holds all four fields as texts. */
export function parseInspectResult(json: string): InspectResult | null {
  try {
    const found: unknown = JSON.parse(json);
    const whole =
      isRecord(found) && ['tagName', 'id', 'className', 'outerHTML'].every((name) => typeof found[name] === 'string');
    if (whole) return found as unknown as InspectResult;
    // Thrown into the `catch` below, so that wrong fields are logged and answered with null just
    // like broken JSON.
    throw new Error('Not an element');
  } catch (error) {
    console.error('Failed to parse inspect result:', error);
    return null;
  }
}

/** Runs in the previewed page as its own text, so it may use nothing from around it. */
function inspect(resultMarker: string, cancelMarker: string): void {
  const world = window as { __ostrelCleanupInspector?: () => void };
  // A second run replaces the first; otherwise two outlines and two sets of listeners would be
  // left.
  world.__ostrelCleanupInspector?.();
  const add = (id: string, style: string) => {
    const element = document.createElement('div');
    element.id = id;
    // `all:initial` keeps the page's styles out, and `pointer-events:none` lets the hit test find
    // the element beneath the outline.
    element.style.cssText = `all:initial;position:fixed;z-index:2147483647;pointer-events:none;display:none;${style}`;
    (document.body ?? document.documentElement).append(element);
    return element;
  };
  const box = add('__ostrel_inspector_overlay', 'box-sizing:border-box;border:2px solid #2f6fdd;background:#2f6fdd2e');
  const label = add(
    '__ostrel_inspector_label',
    'padding:2px 6px;border-radius:4px;background:#1d1f23;color:#fff;font:12px monospace;white-space:nowrap',
  );
  let hovered: Element | null = null;

  function onMove({ clientX, clientY }: MouseEvent): void {
    const found = document.elementFromPoint(clientX, clientY);
    const next = [box, label, document.body, document.documentElement].some((other) => other === found) ? null : found;
    if (next === hovered) return;
    hovered = next;
    for (const part of [box, label]) part.style.display = next ? 'block' : 'none';
    if (!next) return;
    const { left, top, bottom, width, height } = next.getBoundingClientRect();
    Object.assign(box.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
    const id = next.getAttribute('id');
    const names = [...next.classList].filter((name) => !name.startsWith('__ostrel'));
    const text = [next.tagName.toLowerCase() + (id ? `#${id}` : ''), ...names].join('.');
    // A text of 60 characters becomes 47 and three dots, 50 in all.
    label.textContent = text.length > 50 ? `${text.slice(0, 47)}...` : text;
    // Measured only now, since a hidden label has no height. With the element's top at 10 and a
    // label 18 high this is -12, so the label goes below the element.
    const above = top - label.offsetHeight - 4;
    label.style.top = `${above < 0 ? bottom + 4 : above}px`;
    // In a window 800 wide, a label of 200 for an element at 700 moves to 592. The outer `max`
    // wins if the label is too wide, so its beginning stays visible.
    label.style.left = `${Math.max(8, Math.min(left, innerWidth - label.offsetWidth - 8))}px`;
  }

  function end(message: string): void {
    console.info(message);
    cleanUp();
  }

  function onClick(event: MouseEvent): void {
    // The click only picks: a link isn't followed, and the page's later listeners don't hear of
    // it.
    event.preventDefault();
    event.stopImmediatePropagation();
    onMove(event); // The page may have scrolled under the pointer.
    // The attributes are read because `className` of an SVG element is an object, not a text. With
    // nothing hovered this is null, which counts as cancelling.
    const picked = hovered && {
      tagName: hovered.tagName.toLowerCase(),
      id: hovered.getAttribute('id') ?? '',
      className: hovered.getAttribute('class') ?? '',
      outerHTML: hovered.outerHTML.slice(0, 100_000), // Far more than a draft takes.
    };
    end(picked ? resultMarker + JSON.stringify(picked) : cancelMarker);
  }

  const listening = new AbortController();
  /** Only what the user did counts: the page can make up events. */
  function listen<Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ): void {
    // Capturing at the window comes before handlers on the page's elements. The one signal removes
    // all these listeners together.
    addEventListener(name, (event) => event.isTrusted && listener(event), { capture: true, signal: listening.signal });
  }
  function cleanUp(): void {
    listening.abort();
    box.remove();
    label.remove();
    world.__ostrelCleanupInspector = undefined;
  }
  listen('pointermove', onMove);
  listen('click', onClick);
  listen('keydown', ({ key }) => key === 'Escape' && end(cancelMarker));
  world.__ostrelCleanupInspector = cleanUp;
}

export const INSPECTOR_SCRIPT = `(${inspect})(${JSON.stringify(RESULT_MARKER)}, ${JSON.stringify(CANCEL_MARKER)})`;
/**
 * Does nothing where no inspector is running, and logs no message.
 */
export const INSPECTOR_CLEANUP = 'window.__ostrelCleanupInspector?.()';
