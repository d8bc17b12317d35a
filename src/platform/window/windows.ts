import type { Host } from '../browser/host.ts';
import type { Windows } from '../types.ts';
import { type OpenWindow, openWindow } from './open-window.ts';
import type { Registry } from './requests.ts';

interface WindowsOptions {
  startHost(): Promise<Host>;
  registry: Registry;
  preload: string;
  onAllClosed(): void;
}

interface WindowsOwner {
  windows: Windows;
  /** Starts the browser now; `open` then finds it running. */
  prepare(): void;
  current(): OpenWindow | undefined;
  close(): Promise<void>;
}

/** The one main window. A further one, after it was closed, is a further start of the browser. */
export function createWindows({ startHost, registry, preload, onAllClosed }: WindowsOptions): WindowsOwner {
  let host: Promise<Host> | undefined;
  let current: OpenWindow | undefined;

  function forget(): void {
    const window = current;
    host = undefined;
    current = undefined;
    window?.end();
  }

  function prepare(): Promise<Host> {
    host ??= startHost().then(
      (started) => {
        void started.page.closed.then(async () => {
          forget();
          onAllClosed();
          await started.browser.close(); // ends windows of ours that are still open, and on macOS the browser itself
        });
        return started;
      },
      (error) => {
        forget();
        throw error;
      },
    );
    return host;
  }

  return {
    prepare: () => void prepare().catch(() => {}), // `startHost` itself reports why
    current: () => current,
    windows: {
      open(options) {
        if (current) throw new Error('The main window is open already');
        current = openWindow({ ...options, host: prepare(), preload, registry, platform: process.platform });
        return current;
      },
    },
    async close() {
      const running = await host?.catch(() => undefined); // never came up: nothing to close
      await running?.browser.close();
    },
  };
}
