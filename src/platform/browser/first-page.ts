import type { WindowShape } from '../types.ts';

/**
 * The page that the window shows until the browser is ready for ours: an empty one in the colour of the theme.
 * Before it stands, the window is called by its address, as far as the `?`, and by that the browser also remembers the
 * window's place. So the address is only a name, and `script` does the rest.
 */
export function firstPage(title: string, colour: string | null) {
  const name = encodeURIComponent(title.replace(/[^\p{L}\p{N} _-]/gu, ''));
  const address = `data:${name}?,`;
  return {
    address,
    placementKey: `_${name}`,
    script: `if (location.href === '${address}')
      new MutationObserver((_, observer) => {
        if (!document.head) return;
        observer.disconnect();
        document.title = ${JSON.stringify(title)};
        const { style } = document.documentElement;
        style.colorScheme = 'light dark';
        style.background = 'light-dark(white, rgb(29 28 26))';
        style.background = ${JSON.stringify(colour ?? '')} || style.background;
      }).observe(document, { childList: true, subtree: true });`,
  };
}

/** Where the very first window stands. Without a work area of its own, the browser fits it to the screen. */
export function firstPlacement({ width, height }: Pick<WindowShape, 'width' | 'height'>): Record<string, unknown> {
  const [left, top] = [80, 40];
  return {
    left,
    top,
    right: left + width,
    bottom: top + height,
    maximized: false,
    work_area_left: 0,
    work_area_top: 0,
    work_area_right: left + width,
    work_area_bottom: top + height,
  };
}
