import type { Off } from '../types.ts';
import type { BrowserEvent, Connection } from './pipe.ts';

/** One page of the browser: a window of ours. */
export interface PageTarget extends Pick<Connection, 'send' | 'tell'> {
  /** Also the id of its top frame. */
  readonly id: string;
  /** For what a page has to know before anything else: one that crashes meanwhile hears it again in its next life. */
  prepare: Connection['send'];
  on(listener: (event: BrowserEvent) => void): Off;
  /** A frame or a worker that the browser has attached through this one. */
  inner(session: string, id: string): PageTarget;
  /** The user closed it, or the browser is gone. */
  readonly closed: Promise<void>;
}

export function pageTarget(browser: Connection & { ended: Promise<unknown> }, session: string, id: string): PageTarget {
  const closed = Promise.withResolvers<void>();
  void browser.ended.then(() => closed.resolve());
  const off = browser.on(({ method, params }) => {
    if (method === 'Target.detachedFromTarget' && params.sessionId === session) closed.resolve();
  });
  void closed.promise.then(off);
  const send: Connection['send'] = (method, params) => browser.send(method, params, session);
  const prepare: Connection['send'] = (method, params) =>
    send(method, params).catch((error) => {
      if (!/crashed|navigated/i.test(error.message)) throw error;
      return prepare(method, params);
    });
  return {
    id,
    closed: closed.promise,
    send,
    prepare,
    tell: (method, params) => browser.tell(method, params, session),
    inner: (...attached) => pageTarget({ ...browser, ended: closed.promise }, ...attached),
    on(listener) {
      const stop = browser.on((event) => {
        if (event.sessionId === session) listener(event);
      });
      void closed.promise.then(stop);
      return stop;
    },
  };
}

/** The value of an expression in the page, awaited; fails with the page's own error. It may do what needs a click. */
// biome-ignore lint/suspicious/noExplicitAny: whoever writes the expression knows what it gives.
export async function evaluate(page: PageTarget, expression: string): Promise<any> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
