import type { Host } from '../browser/host.ts';
import type { WindowShape } from '../types.ts';

interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

async function boundsOf({ browser, page }: Host): Promise<{ windowId: number; bounds: Bounds }> {
  return browser.send('Browser.getWindowForTarget', { targetId: page.id });
}

/** The browser knows no smallest size, so a window that was made too small grows back. */
export async function keepMinimumSize(host: Host, { minWidth, minHeight }: WindowShape): Promise<void> {
  const { windowId, bounds } = await boundsOf(host);
  const { width, height, windowState } = bounds;
  if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
  const size = { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
  await host.browser.send('Browser.setWindowBounds', { windowId, bounds: size });
}

/**
 * Restores a minimised window (a maximised one comes back maximised), raises and focuses it. `covered`: Windows would only
 * let its button flash, but it does bring to the front what is restored.
 */
export async function raiseWindow(host: Host, covered: boolean): Promise<void> {
  const { windowId, bounds } = await boundsOf(host);
  const turn = (windowState: Bounds['windowState']) =>
    host.browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  const minimises = covered && ['normal', 'maximized'].includes(bounds.windowState);
  if (minimises) await turn('minimized');
  if (minimises || bounds.windowState === 'minimized') await turn('normal');
  await host.page.send('Page.bringToFront');
  await host.cover?.send('Page.bringToFront');
}
