import type { WindowShape } from '../types.ts';

/**
 * The page that the window shows until the browser is ready for ours: an empty one in the colour of the theme.
 * The colour stands behind the `#`, because the browser remembers the window's place by all that is before it.
 */
export function firstPage(title: string, colour: string | null): { address: string; placementKey: string } {
  const name = title.replace(/[^\p{L}\p{N} _-]/gu, '');
  // The key may hold no dot: the browser would take it for a path through its settings.
  const content =
    `text/html,<title>${encodeURIComponent(name)}</title>` +
    '<style>html{color-scheme:light dark;background:light-dark(white,rgb(29 28 26))}</style>' +
    "<script>document['documentElement']['style']['background']=decodeURIComponent(location['hash']['slice'](1))</script>";
  return {
    address: `data:${content}${colour ? `#${encodeURIComponent(colour)}` : ''}`,
    placementKey: `_${content}`,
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
