import type { AppWindow, Caller } from '../types.ts';
import type { FromPage, ToPage } from '../wire/messages.ts';
import { pack, unpack } from '../wire/pack.ts';
import { createPorts } from '../wire/ports.ts';
import type { Registry } from './requests.ts';

/** One loaded document of our page, as the main process talks with it. */
export interface PageDocument extends Caller {
  receive(text: string): void;
  /** The page left this document, or is gone. */
  end(): void;
}

interface DocumentOptions {
  window: AppWindow;
  number: number;
  registry: Registry;
  /** Hands a text to the page. */
  deliver(text: string): void;
  /** Holds bytes ready for the page to fetch; gives their path. */
  offer(bytes: Buffer): string;
}

/** From this length on, the page fetches an answer: twice as fast as being handed it. */
const LONG_ANSWER = 256 * 1024;
/** The browser ends at a message of 100 MB, and bytes grow by a third on their way. */
const PIECE_BYTES = 32 * 1024 * 1024;
const LONGEST_MESSAGE = PIECE_BYTES;

export function createPageDocument({ window, number, registry, deliver, offer }: DocumentOptions): PageDocument {
  let gone = false;
  function post(message: ToPage): void {
    const text = pack(message);
    if (text.length > LONGEST_MESSAGE) throw new RangeError('Too long for an event: let the page ask for it');
    deliver(text);
  }
  const ports = createPorts(post);

  const document: PageDocument = {
    window,
    document: number,
    get gone() {
      return gone;
    },
    send(channel, ...values) {
      if (!gone) post({ t: 'event', channel, values });
      return !gone;
    },
    receive: (text) => receive(unpack(text) as FromPage),
    end() {
      gone = true;
      ports.closeAll();
    },
  };

  function receive(message: FromPage): void {
    switch (message.t) {
      case 'call':
        void answer(message);
        break;
      case 'send':
        registry.send(message.channel, document, message.values);
        break;
      case 'open': {
        const port = ports.open(message.id);
        if (!registry.open(message.channel, document, port, message.values)) port.close();
        break;
      }
      default:
        ports.receive(message);
    }
  }

  async function answer({ id, channel, values }: FromPage & { t: 'call' }): Promise<void> {
    let text: string;
    try {
      text = pack({ t: 'answer', id, value: await registry.call(channel, document, values) } satisfies ToPage);
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      text = pack({ t: 'failure', id, text: `Error invoking remote method '${channel}': ${reason}` } satisfies ToPage);
    }
    if (gone) return;
    if (text.length < LONG_ANSWER) deliver(text);
    else post({ t: 'fetch', id, paths: inPieces(Buffer.from(text)).map(offer) });
  }

  return document;
}

function inPieces(bytes: Buffer): Buffer[] {
  const count = Math.ceil(bytes.length / PIECE_BYTES);
  return Array.from({ length: count }, (_, n) => bytes.subarray(n * PIECE_BYTES, (n + 1) * PIECE_BYTES));
}
