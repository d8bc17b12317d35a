/** What a reader would stumble over on the screen as it stands. */

export interface Reading {
  /** The first parts of all keys. */
  namespaces: string[];
  /** Texts that must not show here: English ones that the language has its own words for. */
  foreign: string[];
}

/** Runs in the page, so it can use nothing outside itself. */
export function findFaults({ namespaces, foreign }: Reading): string[] {
  const rawKey = new RegExp(
    `(?<![\\w./-])(?:${namespaces.join('|')})\\.(?!(?:md|json|log|db|yaml)\\b)[a-zA-Z][\\w.-]*`,
  );
  const untranslated = new Set(foreign);
  const { lang } = document.documentElement;
  const faults = new Set<string>();
  const report = (what: string, text: string) => faults.add(`${what}: ${text.slice(0, 80)}`);

  function checkWords(text: string, element: Element) {
    if (rawKey.test(text)) report('raw key', text);
    if (element.closest('.banner, [role=alert]') && /(^|: )[a-z]+(-[a-z]+)+$/.test(text)) report('raw code', text);
    if (/\{\{\w+\}\}/.test(text)) report('unfilled place', text);
    if (element.closest('[lang]') !== document.documentElement) return;
    if (untranslated.has(text)) report('not translated', text);
    if (!/^(zh|ja)/.test(lang) && /\p{Script=Han}/u.test(text) && !element.closest('[dir=auto]'))
      report('Chinese', text);
  }

  /** Whether the text reaches beyond a box that hides it. What can be scrolled to is not cut. */
  function isCut(node: Node, element: Element): boolean {
    const range = document.createRange();
    range.selectNodeContents(node);
    const text = range.getBoundingClientRect();
    let [across, down] = [true, true];
    for (let box: Element | null = element; box; box = box.parentElement) {
      const { overflowX, overflowY, position, webkitLineClamp } = getComputedStyle(box);
      // The beginning of a long text, on purpose: the rest is a tip or a click away.
      if (webkitLineClamp !== 'none' || box.matches('.cut:is([data-tip], [data-tip] *)')) return false;
      const edge = box.getBoundingClientRect();
      if (overflowX !== 'visible' && edge.width <= 1) return false; // for screen readers only
      across &&= !/auto|scroll/.test(overflowX);
      down &&= !/auto|scroll/.test(overflowY);
      const hides = overflowX !== 'visible' || box.matches('button');
      if (across && hides && (text.left < edge.left - 1 || text.right > edge.right + 1)) return true;
      if (down && overflowY !== 'visible' && text.bottom > edge.bottom + 4) return true;
      if (position === 'fixed') break;
    }
    return across && (text.left < -1 || text.right > innerWidth + 1);
  }

  // Behind an open dialog nothing is read.
  const front = [...document.querySelectorAll('[role=dialog]')].at(-1) ?? document.body;
  for (const element of front.querySelectorAll('*')) {
    if (!element.checkVisibility({ visibilityProperty: true })) continue;
    for (const name of ['aria-label', 'placeholder', 'title', 'alt', 'data-tip'])
      checkWords(element.getAttribute(name) ?? '', element);
    for (const node of element.childNodes) {
      const text = node.nodeType === Node.TEXT_NODE && node.textContent?.trim();
      if (!text) continue;
      checkWords(text, element);
      // What users named themselves finds its own direction, and may be of any length.
      if ((element.closest('.prose') || !element.closest('[dir=auto]')) && isCut(node, element)) report('cut', text);
    }
    const { direction, unicodeBidi } = getComputedStyle(element);
    if (element.matches('pre, code, kbd') && direction === 'rtl' && unicodeBidi !== 'plaintext')
      report('mirrored', element.textContent ?? '');
  }
  return [...faults];
}
