import { randomUUID } from 'node:crypto';
import { extname, join, sep } from 'node:path';
import { readHeldFile } from './held-files.ts';
import type { BrowserEvent, Connection } from './pipe.ts';

/** Our page's own address. It never leaves the machine: every request for it is answered here. */
export const ORIGIN = 'https://app.quorvel.localhost';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

interface Answer {
  body: string | Buffer;
  type: string;
  /** Content-security policy; the window's own when absent. */
  policy?: string;
}

export interface Origin {
  /** Content-security policy of the interface. */
  policy: string;
  /** No document is handed over before that. */
  ready: Promise<unknown>;
  /** Holds an answer ready, to be fetched once. Gives its path, which nobody can guess, unless it stands in for a file. */
  offer(answer: Answer, path?: string): string;
}

interface OriginOptions {
  folder: string;
  /** Whether a document of another site may load in that frame. */
  allowsDocument(frame: string, address: string): boolean;
}

/** Serves the interface to the browser, and stands guard over every document from elsewhere. */
export function serveOrigin(browser: Connection, { folder, allowsDocument }: OriginOptions): Origin {
  const offered = new Map<string, Answer>();
  const origin: Origin = {
    policy: "default-src 'none'",
    ready: Promise.resolve(),
    offer(answer, path = `/~/${randomUUID()}`) {
      offered.set(path, answer);
      return path;
    },
  };

  async function find(path: string): Promise<Answer | null> {
    const answer = offered.get(path);
    offered.delete(path);
    return answer ?? readInterfaceFile(folder, path);
  }

  async function answer({ requestId, request, frameId, resourceType }: BrowserEvent['params']): Promise<void> {
    const url = new URL(request.url);
    if (url.origin !== ORIGIN) {
      if (allowsDocument(frameId, request.url)) browser.tell('Fetch.continueRequest', { requestId });
      else browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const found = await find(url.pathname);
    if (resourceType === 'Document') await origin.ready;
    if (!found && resourceType === 'Document') {
      browser.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' }); // so that a missing page is a failed load
      return;
    }
    browser.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: found ? 200 : 404,
      responseHeaders: [
        { name: 'Content-Type', value: found?.type ?? 'text/plain' },
        { name: 'Content-Security-Policy', value: found?.policy ?? origin.policy },
      ],
      body: Buffer.from((found?.body ?? '') as string).toString('base64'),
    });
  }

  browser.on(({ method, params }) => {
    if (method === 'Fetch.requestPaused') answer(params).catch(() => {}); // the window closed before it was ready
  });
  browser.tell('Fetch.enable', {
    patterns: [{ urlPattern: `${ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
  });
  return origin;
}

/** A file of the interface; null when there is none or the path leads out of the folder. */
export async function readInterfaceFile(folder: string, path: string): Promise<Answer | null> {
  try {
    const file = join(folder, decodeURIComponent(path));
    if (!file.startsWith(folder.endsWith(sep) ? folder : folder + sep)) return null;
    return { body: await readHeldFile(file), type: TYPES[extname(file)] ?? 'application/octet-stream' };
  } catch {
    return null; // malformed path, or no such file
  }
}
