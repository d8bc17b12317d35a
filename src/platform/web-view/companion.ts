/** The world of our scripts in a viewed page: it shares the document with the page's scripts, and nothing else. */
export const WORLD = 'quorvel';
export const REPORT = 'reportToQuorvel';

/**
 * Runs before each document. It tells what a picture can't (the pointer's shape, what was copied), stops addresses that
 * would start another program, and has lists of choices drawn inside the page, since a popup is in no picture.
 */
export const COMPANION_SCRIPT = `{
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
  lists.replaceSync('select:not([multiple], [size]), ::picker(select) { appearance: base-select !important }');
  const onList = (event) => {
    if (!event.target.matches?.('select') || document.adoptedStyleSheets.includes(lists)) return;
    document.adoptedStyleSheets.push(lists);
    event.target.getBoundingClientRect(); // It must have its new look before the press opens it.
  };
  addEventListener('pointerdown', onList, true);
  addEventListener('keydown', onList, true);
}`;
