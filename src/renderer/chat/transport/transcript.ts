import { useSyncExternalStore } from 'react';
import { createStore } from '../../store.ts';
import type { ChatMessage } from '../rows/index.ts';

export type Rows = readonly ChatMessage[];

/**
 * The rows of one chat tab. All who write (the page, its actions, the transport) change the present list, one after
 * the other, so nobody's row is ever lost. Whoever draws is told at once, or once a frame for streamed text.
 */
export interface Transcript {
  rows(): Rows;
  /** Changes the rows and redraws. Returning the same list changes nothing. */
  update(change: (rows: Rows) => Rows): void;
  /** Changes the rows now and redraws with the next frame: hundreds of words cost one redraw. */
  stream(change: (rows: Rows) => Rows): void;
  /** Like `stream`, but changes in place a list that nobody else has yet: no step costs all those before it. */
  write(change: (rows: ChatMessage[]) => void): void;
  subscribe(listener: () => void): () => void;
}

export function createTranscript(
  initial: Rows = [],
  nextFrame: (draw: () => void) => void = requestAnimationFrame,
): Transcript {
  let rows = initial;
  /** The rows as they are being written, until somebody asks for them. */
  let written: ChatMessage[] | undefined;
  let drawPending = false;
  /** The rows as they were last handed to those who draw. */
  const drawn = createStore(initial);

  function present(): Rows {
    rows = written ?? rows;
    written = undefined;
    return rows;
  }

  function draw(): void {
    drawPending = false;
    drawn.set(present());
  }

  function drawSoon(): void {
    if (drawPending) return;
    drawPending = true;
    nextFrame(() => drawPending && draw());
  }

  /** Whether that changed anything. */
  function take(change: (rows: Rows) => Rows): boolean {
    const before = present();
    rows = change(before);
    return rows !== before;
  }

  return {
    rows: present,
    update(change) {
      if (take(change)) draw();
    },
    stream(change) {
      if (take(change)) drawSoon();
    },
    write(change) {
      written ??= [...rows];
      change(written);
      drawSoon();
    },
    subscribe: drawn.subscribe,
  };
}

/** The rows to draw. */
export function useTranscript(transcript: Pick<Transcript, 'rows' | 'subscribe'>): Rows {
  return useSyncExternalStore(transcript.subscribe, transcript.rows);
}
