import type { Host } from '../browser/host.ts';
import { ORIGIN } from '../browser/origin.ts';
import type { PageTarget } from '../browser/page-target.ts';
import { RECEIVER } from '../wire/messages.ts';
import { dialogScript, REPLY, TELL } from './dialog-script.ts';

/** A small window of our own over the main one, as high as its text. Its page runs no script; ours works from a world beside it. */
export interface DialogWindow {
  html: string;
  width: number;
  height: number;
  /** Runs over the finished page. `answer(value)` closes the window; `ask(value)` gives what `onAsk` answers. */
  script: string;
  onAsk?(question: unknown): Promise<unknown>;
}

const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; script-src 'none'; img-src 'none'; connect-src 'none'; " +
  "frame-src 'none'; base-uri 'none'; form-action 'none'";
const WORLD = 'quorvel-dialog';
const SCHEME = `getComputedStyle(document.documentElement).colorScheme
  .replace('light dark', matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light')`;

/** Shows the dialog and blocks the main window meanwhile. Gives null when the user closes it. */
export async function showDialog(host: Host, dialog: DialogWindow): Promise<unknown> {
  const { page, origin } = host;
  const path = origin.offer({ body: dialog.html, type: 'text/html; charset=utf-8', policy: POLICY });
  blockPage(page, true);
  try {
    const opening = openOver(page, path, dialog);
    const [window, scheme] = await Promise.all([host.expectWindow(opening), opening]);
    host.cover = window;
    window.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: scheme }] });
    return await Promise.race([askIn(window, dialog), page.closed.then(() => null)]);
  } finally {
    host.cover = undefined;
    blockPage(page, false);
    page.tell('Page.bringToFront');
  }
}

export function blockPage(page: PageTarget, blocked: boolean): void {
  page.tell('Runtime.evaluate', { expression: `${RECEIVER}.block(${blocked})` });
}

/** Opened from a world of our own in the page, out of its reach. Gives the page's colour scheme: its theme may not be the system's. */
async function openOver(page: PageTarget, path: string, { width, height }: DialogWindow): Promise<string> {
  const { executionContextId } = await page.send('Page.createIsolatedWorld', { frameId: page.id, worldName: WORLD });
  const left = `Math.round(screenX + (outerWidth - ${width}) / 2)`;
  const top = `Math.round(screenY + (outerHeight - ${height}) / 3)`;
  const features = `\`popup,noopener,width=${width},height=${height},left=\${${left}},top=\${${top}}\``;
  const { result } = await page.send('Runtime.evaluate', {
    contextId: executionContextId,
    userGesture: true,
    expression: `open(${JSON.stringify(ORIGIN + path)}, '_blank', ${features}), ${SCHEME}`,
  });
  return result.value;
}

async function askIn(window: PageTarget, { script, onAsk }: DialogWindow): Promise<unknown> {
  const answer = Promise.withResolvers<unknown>();
  void window.closed.then(() => answer.resolve(null));
  window.on(async ({ method, params }) => {
    if (method !== 'Runtime.bindingCalled' || params.name !== TELL) return;
    const message = JSON.parse(params.payload);
    if ('answer' in message) {
      answer.resolve(message.answer);
      return;
    }
    const reply = { id: message.id, value: await onAsk?.(message.ask) };
    window.tell('Runtime.evaluate', {
      contextId: params.executionContextId,
      expression: `${REPLY}(${JSON.stringify(reply)})`,
    });
  });
  window.tell('Page.enable');
  window.tell('Runtime.enable');
  window.tell('Runtime.addBinding', { name: TELL, executionContextName: WORLD });
  window.tell('Page.addScriptToEvaluateOnNewDocument', { worldName: WORLD, source: dialogScript(script) });
  window.tell('Runtime.runIfWaitingForDebugger');
  const given = await answer.promise;
  window.tell('Page.close');
  return given;
}
