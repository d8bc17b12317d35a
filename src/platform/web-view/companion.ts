import type { PageTarget } from '../browser/page-target.ts';

/** The world of our scripts in a viewed page: it shares the document with the page's scripts, and nothing else. */
export const WORLD = 'quorvel';
const REPORT = 'reportToQuorvel';

/**
 * Runs before each document. It tells what a picture can't (the pointer's shape, what was copied), stops addresses that
 * would start another program, and has lists of choices drawn inside the page, since a popup is in no picture.
 */
const COMPANION_SCRIPT = `{
  const report = (type, value) => ${REPORT}(JSON.stringify({ type, value }));
  let shape;
  addEventListener('mousemove', (event) => {
    const [target] = event.composedPath();
    if (!(target instanceof Element)) return;
    let cursor = getComputedStyle(target).cursor.split(',').at(-1).trim();
    if (cursor === 'auto') cursor = target.matches(':read-write') ? 'text' : 'default';
    if (cursor !== shape) report('cursor', (shape = cursor));
  }, true);

  const onCopy = (event) => {
    if (!event.isTrusted || document.activeElement?.type === 'password') return;
    const selected = getSelection().toString();
    const tell = () => report('copied', (event.defaultPrevented && event.clipboardData.getData('text/plain')) || selected);
    report('copied', selected);
    addEventListener(event.type, (same) => same === event && event.defaultPrevented && tell(), { once: true });
  };
  addEventListener('copy', onCopy, true);
  addEventListener('cut', onCopy, true);

  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    const harmless = window === top ? /^(https?:|about:blank)/ : /^(https?|about|blob|data):/;
    if (harmless.test(url)) return;
    event.preventDefault();
    if (event.downloadRequest === null) report('refused', url);
  });

  const lists = new CSSStyleSheet();
  lists.replaceSync(
    'select:not([multiple]):is(:not([size]), [size="0"], [size="1"]), ::picker(select) { appearance: base-select !important }',
  );
  const onList = (event) => {
    const list = event.composedPath().find((node) => node instanceof HTMLSelectElement);
    const sheets = list?.getRootNode().adoptedStyleSheets;
    if (!sheets || sheets.includes(lists)) return;
    sheets.push(lists);
    list.getBoundingClientRect(); // It must have its new look before the press opens it.
  };
  addEventListener('pointerdown', onList, true);
  addEventListener('keydown', onList, true);
}`;

/**
 * Puts the companion into a paused page and lets it run. A frame of another site has a process of its own, and gets the
 * same when it comes. What is paused answers only once it is resumed, so all is sent before anything is awaited.
 */
export function accompany(target: PageTarget, onReport: (report: { type: string; value: string }) => void) {
  target.on(({ method, params }) => {
    if (method === 'Runtime.bindingCalled') onReport(JSON.parse(params.payload));
    else if (method === 'Target.attachedToTarget') {
      const inner = target.inner(params.sessionId, params.targetInfo.targetId);
      if (params.targetInfo.type !== 'iframe') return inner.tell('Runtime.runIfWaitingForDebugger');
      accompany(inner, onReport).catch(() => {}); // The frame has gone already.
    }
  });
  return Promise.all([
    target.send('Page.enable'),
    target.send('Runtime.enable'),
    target.send('Page.setInterceptFileChooserDialog', { enabled: true }),
    target.send('Runtime.addBinding', { name: REPORT, executionContextName: WORLD }),
    target.send('Page.addScriptToEvaluateOnNewDocument', { source: COMPANION_SCRIPT, worldName: WORLD }),
    // Not for frames alone: workers would be paused all the same, and nobody told of them.
    target.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    target.send('Runtime.runIfWaitingForDebugger'),
  ]);
}
