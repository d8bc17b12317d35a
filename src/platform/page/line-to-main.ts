/*
 * Packs the page's calls, events and port messages into texts for one line, and sorts what comes
 * back by its type. Answers find their waiting promise by id, events go to the listeners of their
 * channel, and what is left goes to the ports. The other side reaches in through a frozen receiver
 * object on `globalThis`.
 */
import { type FromPage, OWN, type PageReceiver, RECEIVER, type ToPage } from '../wire/messages.ts';
import { pack, unpack } from '../wire/pack.ts';
import { createPorts } from '../wire/ports.ts';
import { createCurtain } from './curtain.ts';
import { showMenu } from './menu.ts';
import type { Page } from './types.ts';

export type Send = Page['send'];

/** Calls, events and ports over the one line that the browser gives the page. */
export function connectWire(line: (text: string) => void): Omit<Page, 'args' | 'platform'> {
  const read = fetch.bind(globalThis);
  const post = (message: FromPage) => line(pack(message));
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  const files = new Map<number, File>();
  const ports = createPorts(post);
  // One counter for calls, ports and files, so that no two of them share an id.
  let last = 0;

  function receive(message: ToPage): void {
    switch (message.t) {
      case 'answer':
        calls.get(message.id)?.resolve(message.value);
        calls.delete(message.id);
        break;
      case 'failure':
        calls.get(message.id)?.reject(new Error(message.text));
        calls.delete(message.id);
        break;
      case 'fetch':
        void fetchAnswer(message.id, message.paths);
        break;
      case 'event':
        // Goes through a copy, so listeners may come and go meanwhile.
        for (const listener of [...(listeners.get(message.channel) ?? [])]) tell(listener, message.values);
        break;
      default:
        ports.receive(message);
    }
  }

  async function fetchAnswer(id: number, paths: string[]): Promise<void> {
    try {
      // `Promise.all` keeps the order of the paths, whichever piece arrives first. Joined, they
      // form one packed message, which takes the usual way through `receive`.
      const pieces = await Promise.all(paths.map((path) => read(path).then((answer) => answer.blob())));
      receive(unpack(await new Blob(pieces).text()) as ToPage);
    } catch (error) {
      receive({ t: 'failure', id, text: `The answer did not arrive: ${error}` });
    }
  }

  const receiver: PageReceiver = {
    receive: (text) => receive(unpack(text) as ToPage),
    file: (id) => files.get(id),
    menu: showMenu,
    block: createCurtain(() => post({ t: 'send', channel: OWN.pressed, values: [] })),
  };
  // Neither writable nor configurable: scripts of the page can't replace it, and a second
  // connection would throw.
  Object.defineProperty(globalThis, RECEIVER, { value: Object.freeze(receiver) });

  async function call(channel: string, ...values: unknown[]): Promise<unknown> {
    const id = ++last;
    post({ t: 'call', id, channel, values });
    const answer = Promise.withResolvers<unknown>();
    calls.set(id, answer);
    return answer.promise;
  }

  return {
    call,
    send: (channel, ...values) => post({ t: 'send', channel, values }),
    on(channel, listener) {
      // A wrapper per registration: the same function added twice is called twice, and each
      // returned function removes just its own.
      const own = (...values: unknown[]) => listener(...values);
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(own));
      return () => all.delete(own);
    },
    openPort(channel, ...values) {
      const id = ++last;
      const port = ports.open(id);
      post({ t: 'open', id, channel, values });
      return port;
    },
    async pathOf(file) {
      const id = ++last;
      // Only the id travels; `receiver.file` finds the file while the call waits. If `last` was 6,
      // the file has id 7 and the call 8.
      files.set(id, file);
      try {
        return (await call(OWN.path, id)) as string;
      } finally {
        files.delete(id);
      }
    },
  };
}

/** One listener's error reaches the page's error log and no other listener. */
function tell(listener: (...values: unknown[]) => void, values: unknown[]): void {
  try {
    listener(...values);
  } catch (error) {
    reportError(error);
  }
}
