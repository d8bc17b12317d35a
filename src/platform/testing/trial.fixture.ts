/*
 * Starts the platform inside the test process, with a temporary folder for page and user data, and
 * returns a handle to drive the window. startTrial first waits for the window's host, then for the
 * page to load. From then on scripts and input go to the page as browser commands, so keys and
 * clicks take the browser's own input path instead of being made by script in the page. Each trial
 * needs its end(), which closes the browser and removes the folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { evaluate, type PageTarget } from '../browser/page-target.ts';
import { createPlatform } from '../index.ts';
import type { AppWindow, Platform, WindowEvents } from '../types.ts';
import type { OpenWindow } from '../window/open-window.ts';
import { builtPreload } from './preload.fixture.ts';

/** A real window with a page of the trial's own, unseen, used as a person would. */
export interface Trial {
  platform: Platform;
  window: AppWindow;
  folder: string;
  /** Runs in the page; `page` there is its end of the wire. */
  inPage<T = unknown>(expression: string): Promise<T>;
  press(key: string, modifiers?: { ctrl?: boolean; shift?: boolean; alt?: boolean }): Promise<void>;
  click(selector: string, options?: ClickOptions): Promise<void>;
  /** The dialog that stands over the window, once it is drawn. */
  dialog(): Promise<OpenDialog>;
  /**
   * Listens from the call on, so take the promise before doing what causes the event.
   */
  next<E extends keyof WindowEvents>(event: E): Promise<WindowEvents[E]>;
  target(): Promise<PageTarget>;
  end(): Promise<void>;
}

interface OpenDialog {
  read(expression: string): Promise<unknown>;
  /** For what may close the dialog. */
  act(script: string): Promise<unknown>;
  close(): void;
}

interface ClickOptions {
  button?: 'left' | 'middle' | 'right';
  modifiers?: number;
}

/**
 * Bits as the browser's input commands expect them: ctrl with shift is 2 | 8 = 10.
 */
export const MODIFIER = { alt: 1, ctrl: 2, meta: 4, shift: 8 };

/** `look` is what an earlier start has left. `onOpen` acts before the page is there. */
export async function startTrial(
  body: string,
  policy = '',
  look = '',
  onOpen?: (window: OpenWindow) => void,
): Promise<Trial> {
  process.env.QUORVEL_HEADLESS = '1';
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-trial-'));
  writeFileSync(join(folder, 'index.html'), `<!doctype html><html lang=en><title>Trial</title><body>${body}`);
  const platform = createPlatform({
    version: '1.2.3',
    packaged: false,
    resources: folder,
    interfaceFolder: folder,
    preload: await builtPreload(),
    window: { title: 'Trial', width: 1000, height: 700, minWidth: 900, minHeight: 600 },
  });
  platform.app.userData = join(folder, 'user data');
  mkdirSync(platform.app.userData);
  writeFileSync(join(platform.app.userData, 'first-colour'), look);
  await platform.app.start();
  const window = platform.windows.open({ args: { tag: 'one', flag: true }, query: { from: 'trial' }, policy });
  onOpen?.(window as OpenWindow);
  const host = await (window as OpenWindow).host;
  const { page, browser } = host;
  // A failed load rejects with its text, so the test needn't run into its timeout to fail.
  await new Promise<void>((resolve, reject) => {
    window.on('loaded', resolve);
    window.on('loadFailed', (_, text) => reject(new Error(text)));
  });

  const inPage = <T>(expression: string): Promise<T> => evaluate(page, expression);

  return {
    platform,
    window,
    folder,
    inPage,
    target: async () => page,
    async press(key, { ctrl, shift, alt } = {}) {
      const modifiers = (ctrl ? MODIFIER.ctrl : 0) | (shift ? MODIFIER.shift : 0) | (alt ? MODIFIER.alt : 0);
      const letter = /^[a-z]$/i.test(key);
      const event = { key, code: letter ? `Key${key.toUpperCase()}` : key, modifiers };
      // For "a" the code is 65, that of the capital letter, with or without shift.
      const keyCode = letter ? key.toUpperCase().charCodeAt(0) : KEY_CODES[key];
      await page.send('Input.dispatchKeyEvent', { ...event, type: 'rawKeyDown', windowsVirtualKeyCode: keyCode });
      // A rawKeyDown carries no text, so Enter's character is sent by itself. Letters get none:
      // they work as shortcuts but type nothing.
      if (key === 'Enter') await page.send('Input.dispatchKeyEvent', { ...event, type: 'char', text: '\r' });
      await page.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp', windowsVirtualKeyCode: keyCode });
    },
    async click(selector, { button = 'left', modifiers = 0 } = {}) {
      // The middle of the element, measured from the corner of the visible area as mouse events
      // are. It must be scrolled into view already; a selector without a match makes the call
      // fail.
      const [x, y] = await inPage<[number, number]>(`(() => {
        const { x, y, width, height } = document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect();
        return [x + width / 2, y + height / 2];
      })()`);
      for (const type of ['mousePressed', 'mouseReleased']) {
        await page.send('Input.dispatchMouseEvent', { type, x, y, button, modifiers, clickCount: 1 });
      }
    },
    async dialog() {
      // Looks again every 20 ms without a limit of its own; if no dialog comes, the test's timeout
      // ends the wait.
      for (;;) {
        const cover = host.cover;
        const ready = cover && (await evaluate(cover, 'location.pathname + document.readyState').catch(() => null)); // just closing
        // Path and state are joined, so one test covers both: the path starts with "/~" and the
        // document is complete. A cover still on a blank page doesn't pass.
        if (cover && /^\/~.*complete$/.test(String(ready))) {
          return {
            read: (expression) => evaluate(cover, expression),
            // The timer lets evaluate get its answer first; otherwise a script that closes the
            // dialog could take the connection away before that.
            act: (script) => evaluate(cover, `void setTimeout(() => { ${script} })`),
            close: () => cover.tell('Page.close'),
          };
        }
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
    },
    next: (event) =>
      new Promise((resolve) => {
        const off = window.on(event, (...values) => {
          off();
          resolve(values);
        });
      }),
    async end() {
      await browser.close();
      // Only after the browser has closed, as it may still use files in the user data. The retries
      // help where the system lets go of them late.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/**
 * Named keys that press() can send with a key code; others need an entry here, while letters get
 * theirs from the character.
 */
const KEY_CODES: Record<string, number> = { Enter: 13, Escape: 27, ArrowUp: 38, ArrowDown: 40, F5: 116 };
