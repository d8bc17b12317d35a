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
  subscribe(listener: () => void): () => void;
}

export function createTranscript(
  initial: Rows = [],
  nextFrame: (draw: () => void) => void = requestAnimationFrame,
): Transcript {
  let rows = initial;
  let drawPending = false;
  /** The rows as they were last handed to those who draw. */
  const drawn = createStore(initial);

  function draw(): void {
    drawPending = false;
    drawn.set(rows);
  }

  return {
    rows: () => rows,
    update(change) {
      const next = change(rows);
      if (next === rows) return;
      rows = next;
      draw();
    },
    stream(change) {
      const next = change(rows);
      if (next === rows) return;
      rows = next;
      if (drawPending) return;
      drawPending = true;
      nextFrame(() => drawPending && draw());
    },
    subscribe: drawn.subscribe,
  };
}

/** The rows to draw. */
export function useTranscript(transcript: Pick<Transcript, 'rows' | 'subscribe'>): Rows {
  return useSyncExternalStore(transcript.subscribe, transcript.rows);
}
