import type { TimelineUnit } from './units.ts';

/** Assumed for a unit that was never drawn. */
const ROW_ESTIMATE = 120;
const MAX_MEASURED_ROWS = 2048;

export type Heights = ReturnType<typeof createHeights>;

/** How high units were when they were last drawn, so that the spacers which stand for them are as high. */
export function createHeights() {
  const measured = new Map<string, number>();
  const of = (unit: TimelineUnit | undefined) => (unit && measured.get(unit.id)) ?? ROW_ESTIMATE;
  return {
    record(id: string, height: number): void {
      measured.delete(id); // Insertion order says which was seen longest ago.
      measured.set(id, height);
      const [oldest = ''] = measured.keys();
      if (measured.size > MAX_MEASURED_ROWS) measured.delete(oldest);
    },
    sum(units: readonly TimelineUnit[], start: number, end: number): number {
      let total = 0;
      for (let index = start; index < end; index++) total += of(units[index]);
      return total;
    },
    /** The unit that lies `distance` below the upper edge of the unit `from`, or above it when negative. */
    indexAtOffset(units: readonly TimelineUnit[], from: number, distance: number): number {
      let index = from;
      let left = distance;
      while (left < 0 && index > 0) left += of(units[--index]);
      while (index < units.length && left >= of(units[index])) left -= of(units[index++]);
      return Math.min(index, units.length - 1);
    },
  };
}
