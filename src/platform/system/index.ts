/*
 * Gathers the desktop functions in one object. Opening and proxies come straight from their
 * modules, while clipboard, notifications and microphone work by script evaluated in a page, which
 * hostOf finds for a window.
 */
import type { Host } from '../browser/host.ts';
import { evaluate } from '../browser/page-target.ts';
import type { AppWindow, System } from '../types.ts';
import { openAddress, openFile, reveal } from './open.ts';
import { desktopProxies, proxyFor } from './proxy.ts';

interface SystemOptions {
  hostOf(window: AppWindow | undefined): Promise<Host> | null;
}

/** What the application asks of the desktop around it. */
export function createSystem({ hostOf }: SystemOptions): System {
  async function inPage(window: AppWindow | undefined, expression: string): Promise<unknown> {
    const host = await hostOf(window);
    if (!host) throw new Error('The window is closed');
    return evaluate(host.page, expression);
  }

  return {
    openAddress,
    openFile,
    reveal,
    proxyFor,
    desktopProxies,
    async copy(window, text, html) {
      // Without a host the two focus calls do nothing, and inPage throws, so the caller learns
      // that nothing was copied.
      const host = await hostOf(window);
      // The browser lets only a focused page write to the clipboard.
      const unfocused = !window.focused;
      if (unfocused) host?.page.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        await inPage(
          window,
          html
            ? `navigator.clipboard.write([new ClipboardItem(${JSON.stringify({ 'text/plain': text, 'text/html': html })})])`
            : `navigator.clipboard.writeText(${JSON.stringify(text)})`,
        );
      } finally {
        // Also after a failed write, or the page would go on believing that it has the focus.
        if (unfocused) host?.page.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    },
    notify(window, title, text) {
      const shown = inPage(
        window,
        `void new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body: text })})`,
      );
      // The caller gets no promise, so a failure has to end here.
      shown.catch((error) => console.warn('[platform] No notification:', error.message));
    },
    async askMicrophone() {
      if (process.platform !== 'darwin') return true;
      // Only the permission is wanted, so the recording stops at once.
      const ask =
        'navigator.mediaDevices.getUserMedia({ audio: true }).then((sound) => sound.getTracks().forEach((track) => track.stop()))';
      // A refusal and a missing page both count as false.
      return inPage(undefined, ask).then(
        () => true,
        () => false,
      );
    },
  };
}
