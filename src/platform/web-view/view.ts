/*
 * Ties one page to the events its owner hears and the commands its owner gives. What the page does
 * goes out through `onEvent`, partly by way of the picture stream and the load follower; commands
 * come in through the function that `driveView` answers. The two directions meet in shared state:
 * page events set the script world that a `run` command needs, and input commands set the time by
 * which a reported copy is let through. Listeners are in place before the page is resumed, so its
 * first events are not missed.
 */
import type { ViewCommand } from '../../shared/web-view.ts';
import type { PageTarget } from '../browser/page-target.ts';
import type { WebViewOptions } from '../types.ts';
import { consoleLine } from '../window/console-lines.ts';
import { accompany, WORLD } from './companion.ts';
import { inputMessage } from './input.ts';
import { followLoads } from './loads.ts';
import { streamPictures } from './pictures.ts';

/** A page may fill the user's clipboard only this soon after a key or a click. */
const COPIES_WITHIN_MS = 2000;
/** Of one document, so that no page floods the log. */
const MOST_CONSOLE_LINES = 100;
const LONGEST_TEXT = 2000;

/** Makes a paused blank page a web view, and answers the function that takes its commands. */
export async function driveView(page: PageTarget, options: WebViewOptions): Promise<(command: ViewCommand) => void> {
  const { onEvent } = options;
  const pictures = streamPictures(page, onEvent);
  const loads = followLoads(page, options);
  /** Our world in the top document. */
  let world: { id: number; uniqueId: string } | undefined;
  let consoleLines = 0;
  // Before the first press the elapsed time is infinite, so no copy passes.
  let lastPress = Number.NEGATIVE_INFINITY;

  // Takes what the companion script reports. Any type but `cursor` and `refused` is handled as a
  // copy, and an empty one is dropped.
  function onReport({ type, value }: { type: string; value: string }): void {
    if (type === 'cursor') onEvent({ type, cursor: value });
    else if (type === 'refused') onEvent({ type, url: value.slice(0, LONGEST_TEXT) });
    else if (value && performance.now() - lastPress < COPIES_WITHIN_MS) onEvent({ type: 'copied', text: value });
  }

  page.on((event) => {
    const { method, params } = event;
    // Until the next document's world appears, scripts to run are dropped and not sent to a
    // context that has gone.
    if (method === 'Runtime.executionContextsCleared') world = undefined;
    else if (method === 'Runtime.executionContextCreated') {
      // Inner frames have a world of the same name; only the one in the top frame, whose id equals
      // the page's, is kept.
      if (params.context.name !== WORLD || params.context.auxData?.frameId !== page.id) return;
      world = params.context;
      consoleLines = 0;
    } else if (method === 'Inspector.targetCrashed') onEvent({ type: 'gone' });
    else if (method === 'Page.javascriptDialogClosed') onEvent({ type: 'dialog', dialog: null });
    else if (method === 'Page.javascriptDialogOpening') {
      const { type: kind, message, defaultPrompt: suggestion = '' } = params;
      // Accepted without asking the user, so a page can't hold up its own leaving.
      if (kind === 'beforeunload') page.tell('Page.handleJavaScriptDialog', { accept: true });
      else onEvent({ type: 'dialog', dialog: { kind, message: message.slice(0, LONGEST_TEXT), suggestion } });
    } else if (method === 'Runtime.consoleAPICalled' && params.executionContextId === world?.id) {
      // A console call from our own world is a message of an injected script: only its first
      // argument is passed on, uncut and uncounted.
      onEvent({ type: 'console', message: String(params.args[0]?.value), source: '', line: 0, isolated: true });
    } else {
      // The event sent below doesn't say which frame spoke, so a fixed answer will do.
      const said = consoleLine(event, () => false);
      if (!said || ++consoleLines > MOST_CONSOLE_LINES) return;
      onEvent({
        type: 'console',
        message: said.text.slice(0, LONGEST_TEXT),
        source: said.source,
        line: said.line,
        isolated: false,
      });
    }
  });

  // `accompany` resumes the page, so the first two calls are sent before that but not awaited on
  // their own, which could wait forever.
  await Promise.all([
    page.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
    page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    accompany(page, onReport),
  ]);

  return (command) => {
    switch (command.type) {
      case 'navigate':
        return loads.navigate(command.url);
      case 'back':
      case 'forward':
        return loads.go(command.type === 'back' ? -1 : 1);
      case 'reload':
        return loads.reload();
      case 'show':
        return pictures.show(command.size);
      case 'drawn':
        return pictures.drawn();
      case 'answer':
        return page.tell('Page.handleJavaScriptDialog', { accept: command.accept, promptText: command.text });
      case 'run':
        return void (world && run(page, command.script, world.uniqueId));
      default:
        // Hovering must not renew the time in which a page may copy. Releasing a key or button
        // does, like pressing it.
        if (command.type === 'edit' || ('action' in command && command.action !== 'move'))
          lastPress = performance.now();
        page.tell(...inputMessage(command));
    }
  };
}

/**
 * Bound to the unique id because plain context ids can recur in another process, and the script
 * would then land in a different document.
 */
async function run(page: PageTarget, expression: string, uniqueContextId: string): Promise<void> {
  // A refusal means that its document is gone.
  const answer = await page.send('Runtime.evaluate', { expression, uniqueContextId }).catch(() => undefined);
  if (answer?.exceptionDetails)
    console.error('Failed to inject inspector script:', answer.exceptionDetails.exception?.description);
}
