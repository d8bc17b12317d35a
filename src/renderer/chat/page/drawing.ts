/** A message may wait that long to be drawn: a frame. */
const LONGEST_MS = 16;
/** How often streamed text is drawn where nobody sees it. */
const UNSEEN_MS = 250;
/** How long streamed text then leaves the page to its user, by the time that its drawing took. */
const RESTS = 3;

interface Drawn {
  subscribe(listener: () => void): () => void;
}

/** When a page's changes are drawn. They hold at once; only those who draw them hear of them later. */
export function createDrawing() {
  let held: Set<() => void> | undefined;
  let inSight = true;
  let unseen: (() => void) | undefined;
  let restsUntil = 0;

  /** A turn of ten thousand steps takes longer than a frame to draw, and one may want to type meanwhile. */
  function timed(draw: () => void): void {
    const began = performance.now();
    draw();
    // React draws right after it has heard of the change.
    queueMicrotask(() => {
      const ended = performance.now();
      const took = ended - began;
      restsUntil = took > LONGEST_MS ? ended + RESTS * took : 0;
    });
  }

  function goOn(): void {
    const listeners = held;
    held = undefined;
    for (const listener of listeners ?? []) listener();
  }

  return {
    /** Streamed text is drawn with the next frame, later if that takes long, and a few times a second while out of sight. */
    nextFrame(draw: () => void): void {
      if (inSight) {
        const rest = restsUntil - performance.now();
        const soon = () => requestAnimationFrame(() => timed(draw));
        if (rest > 0) setTimeout(soon, rest);
        else soon();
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
