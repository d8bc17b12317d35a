import type { Off } from '../types.ts';
import type { BrowserEvent, Connection } from './pipe.ts';

/** One page of the browser: a window of ours. */
export interface PageTarget extends Pick<Connection, 'send' | 'tell'> {
  /** Also the id of its top frame. */
  readonly id: string;
  on(listener: (event: BrowserEvent) => void): Off;
  /** The user closed it, or the browser is gone. */
  readonly closed: Promise<void>;
}

export function pageTarget(browser: Connection & { ended: Promise<unknown> }, session: string, id: string): PageTarget {
  const closed = Promise.withResolvers<void>();
  browser.ended.then(() => closed.resolve());
  const off = browser.on(({ method, params }) => {
    if (method === 'Target.detachedFromTarget' && params.sessionId === session) closed.resolve();
  });
  closed.promise.then(off);
  return {
    id,
    closed: closed.promise,
    send: (method, params) => browser.send(method, params, session),
    tell: (method, params) => browser.tell(method, params, session),
    on: (listener) =>
      browser.on((event) => {
        if (event.sessionId === session) listener(event);
      }),
  };
}
