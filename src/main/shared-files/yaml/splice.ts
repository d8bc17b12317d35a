/** The text that is edited, and how new lines are written into it. */
export interface Page {
  text: string;
  newline: string;
  /** New texts go in quotes on one line, whatever they hold. */
  oneLineTexts: boolean;
}

/** What stands from `start` to `end` gives way to `source`. */
export interface Splice {
  start: number;
  end: number;
  source: string;
}

export const insert = (at: number, source: string): Splice => ({ start: at, end: at, source });
export const cut = (start: number, end: number): Splice => ({ start, end, source: '' });

/** Insertions at one place keep their order and come before a cut there; cuts may overlap. */
export function applySplices(text: string, splices: readonly Splice[]): string {
  let [edited, done] = ['', 0];
  for (const { start, end, source } of splices.toSorted(
    (one, other) => one.start - other.start || one.end - other.end,
  )) {
    edited += text.slice(done, Math.max(done, start)) + source;
    done = Math.max(done, end);
  }
  return edited + text.slice(done);
}
