/** A piece of a line and its colour. */
export type CodeToken = [text: string, color: string];

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
}

export interface HighlightReply {
  id: number;
  /** Nothing for a language that isn't known. */
  lines: CodeToken[][] | null;
}

const waiting = new Map<number, (lines: CodeToken[][] | null) => void>();
let worker: Worker | undefined;
let requests = 0;

/** Colours code beside the page's own work. The highlighter is loaded with the first code that needs it. */
export function highlightCode(code: string, language: string): Promise<CodeToken[][] | null> {
  worker ??= startWorker();
  const id = ++requests;
  worker.postMessage({ id, code, language: language.toLowerCase() } satisfies HighlightRequest);
  return new Promise((resolve) => waiting.set(id, resolve));
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.addEventListener('message', ({ data }: MessageEvent<HighlightReply>) => {
    waiting.get(data.id)?.(data.lines);
    waiting.delete(data.id);
  });
  return started;
}
