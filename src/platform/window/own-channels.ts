import type { Host } from '../browser/host.ts';
import type { Look } from '../browser/last-look.ts';
import { computerIsDark } from '../system/computer-colours.ts';
import type { AppWindow, Requests, WindowShape } from '../types.ts';
import { OWN, RECEIVER } from '../wire/messages.ts';
import { keepMinimumSize } from './bounds.ts';
import type { OpenWindow } from './open-window.ts';

interface OwnChannels {
  current(): OpenWindow | undefined;
  shape: WindowShape;
  onLook(look: Look): void;
  /** A key that the page left to the application's menu. */
  onKey(name: string, window: AppWindow): void;
}

/** What the page tells this layer itself. Registered first, so that no guard of the application stands before it. */
export function listenToPage(requests: Requests, { current, shape, onLook, onKey }: OwnChannels): void {
  requests.listen(OWN.outside, (_, address: unknown) => current()?.emit('outside', String(address)));
  requests.listen(OWN.focus, (_, focused: unknown) => {
    const window = current();
    if (!window) return;
    window.focused = focused === true;
    if (focused) window.emit('focused');
    // A blocked window that was clicked would otherwise hide the dialog it waits for.
    if (focused) void window.host.then((host) => host.cover?.tell('Page.bringToFront'));
  });
  requests.listen(OWN.pressed, () => void current()?.host.then((host) => host.raiseChooser?.()));
  requests.listen(OWN.resized, () => {
    // Closing the window while it is resized leaves nothing to correct.
    current()
      ?.host.then((host) => keepMinimumSize(host, shape))
      .catch(() => {});
  });
  requests.listen(OWN.look, (_, colour: unknown, scheme: unknown) => {
    onLook({ colour: String(colour), dark: scheme === 'dark' });
    if (scheme === 'light dark') void current()?.host.then(followComputer);
  });
  requests.listen(OWN.key, (from, name: unknown) => onKey(String(name), from.window));
  requests.listen(OWN.edit, (_, command: unknown) => {
    const press = { type: 'rawKeyDown', commands: [String(command)] };
    void current()?.host.then((host) => host.page.tell('Input.dispatchKeyEvent', press));
  });
  requests.handle(OWN.path, async (_, id: unknown) => {
    const host = await current()?.host;
    return host ? pathOfFile(host, Number(id)) : '';
  });
}

/** For a page that no longer wants to be dark in any case, in a browser that was started so. */
async function followComputer({ alwaysDark, page }: Host): Promise<void> {
  if (!alwaysDark) return;
  const value = (await computerIsDark(process.platform)) ? 'dark' : 'light';
  page.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
}

/** The page holds the file; only the browser knows where it came from. '' for a file that was never on a disk. */
async function pathOfFile({ page }: Host, id: number): Promise<string> {
  try {
    const { result } = await page.send('Runtime.evaluate', { expression: `${RECEIVER}.file(${id})` });
    return (await page.send('DOM.getFileInfo', { objectId: result.objectId })).path;
  } catch {
    return ''; // made by a script, or the page is gone
  }
}
