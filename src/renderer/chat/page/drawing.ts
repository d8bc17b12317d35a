/** A message may wait that long to be drawn: a frame. */
const LONGEST_MS = 16;
/** How often streamed text is drawn where nobody sees it. */
const UNSEEN_MS = 250;

interface Drawn {
  subscribe(listener: () => void): () => void;
}

/** When a page's changes are drawn. They hold at once; only those who draw them hear of them later. */
export function createDrawing() {
  let held: Set<() => void> | undefined;
  let inSight = true;
  let unseen: (() => void) | undefined;

  function goOn(): void {
    const listeners = held;
    held = undefined;
    for (const listener of listeners ?? []) listener();
  }

  return {
    /** Streamed text is drawn with the next frame, and a few times a second while the page is out of sight. */
    nextFrame(draw: () => void): void {
      if (inSight) {
        requestAnimationFrame(draw);
      } else {
        unseen = draw;
        setTimeout(draw, UNSEEN_MS);
      }
    },
    setInSight(next: boolean): void {
      inSight = next;
      if (next) unseen?.();
      unseen = undefined;
    },
    /** The same state, whose listeners wait while drawing does. */
    of<State extends Drawn>(state: State): State {
      const subscribe = (listener: () => void) => {
        const off = state.subscribe(() => (held ? void held.add(listener) : listener()));
        return () => {
          held?.delete(listener);
          off();
        };
      };
      return { ...state, subscribe };
    },
    /** Lets the answer through, and what follows from it at once, before the page is busy with drawing. */
    waitFor(answer: Promise<unknown>): void {
      held ??= new Set();
      setTimeout(goOn, LONGEST_MS);
      void Promise.allSettled([answer]).then(() => setTimeout(goOn));
    },
  };
}
