/** An element whose inside is out of reach of the page's styles and scripts. */
export function createClosedBox(styles: string): { host: HTMLElement; box: ShadowRoot } {
  const host = document.createElement('div');
  const box = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(styles);
  box.adoptedStyleSheets = [style];
  return { host, box };
}
