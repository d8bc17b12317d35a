import type { AppWindow, System } from '../../platform/types.ts';

const APP_NAME = 'Quorvel';
/** Nobody turns to something else during a shorter answer. */
const WORTH_TELLING_MS = 10_000;

/** Tells a user who is looking elsewhere that a turn has ended. */
export function createNotices(notify: System['notify'], getMainWindow: () => AppWindow | null | undefined) {
  function tell(title: string, text: string): void {
    const window = getMainWindow();
    if (window && !window.focused) notify(window, title, text);
  }

  return {
    done(response: string, tookMs: number): void {
      const plain = response.replace(/[#*_~`\n]+/g, ' ').trim();
      if (tookMs > WORTH_TELLING_MS) tell(APP_NAME, plain.slice(0, 80) || 'Response ready');
    },
    failed: (error: string) => tell(`${APP_NAME} — Error`, error.slice(0, 100)),
  };
}
