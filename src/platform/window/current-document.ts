import type { Host } from '../browser/host.ts';
import { ORIGIN } from '../browser/origin.ts';
import type { BrowserEvent } from '../browser/pipe.ts';
import type { AppWindow } from '../types.ts';
import { BINDING, RECEIVER } from '../wire/messages.ts';
import { createPageDocument, type PageDocument } from './page-document.ts';
import type { Registry } from './requests.ts';

interface CurrentDocument {
  /** None before the page loads, between two loads, and after a crash. */
  readonly loaded: PageDocument | undefined;
  /** Takes the page's events: which scripts it runs, and what they say. */
  follow(host: Host, event: BrowserEvent): void;
  /** Whether scripts of that context run in the top frame. */
  isTopFrame(host: Host, context: number): boolean;
  leave(): void;
}

let documents = 0;

/** Finds the one place that may talk with the main process: the top frame's own scripts, on our own page. */
export function followDocument(window: AppWindow, registry: Registry): CurrentDocument {
  /** Every frame has contexts of its own, where its scripts run. */
  const frames = new Map<number, string>();
  let own: number | undefined;
  let loaded: PageDocument | undefined;

  function leave(): void {
    loaded?.end();
    loaded = undefined;
  }

  function enter({ page, origin }: Host, context: number): void {
    leave();
    own = context;
    loaded = createPageDocument({
      window,
      number: ++documents,
      registry,
      deliver: (text) =>
        page.tell('Runtime.callFunctionOn', {
          functionDeclaration: `text => ${RECEIVER}.receive(text)`,
          executionContextId: context,
          arguments: [{ value: text }],
        }),
      offer: (body) => origin.offer({ body, type: 'text/plain; charset=utf-8' }),
    });
  }

  return {
    get loaded() {
      return loaded;
    },
    leave,
    isTopFrame: ({ page }, context) => frames.get(context) === page.id,
    follow(host, { method, params }) {
      switch (method) {
        case 'Runtime.executionContextCreated': {
          const { id, origin, auxData } = params.context;
          frames.set(id, auxData.frameId);
          if (auxData.isDefault && auxData.frameId === host.page.id && origin === ORIGIN) enter(host, id);
          break;
        }
        case 'Runtime.executionContextDestroyed':
          frames.delete(params.executionContextId);
          if (params.executionContextId === own) leave();
          break;
        case 'Runtime.executionContextsCleared':
          frames.clear();
          leave();
          break;
        case 'Runtime.bindingCalled':
          if (params.name === BINDING && params.executionContextId === own) loaded?.receive(params.payload);
      }
    },
  };
}
