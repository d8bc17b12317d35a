/** How many tabs of these widths have room. The active one always does, in the last place if need be. */
export function tabLimit(widths: readonly number[], active: number, available: number, reserved: number): number {
  if (widths.reduce((sum, width) => sum + width, 0) <= available) return widths.length;
  let sum = 0;
  for (const [place, width] of widths.entries()) {
    if (sum + (place < active ? (widths[active] ?? 0) : width) > available - reserved) return place;
    sum += width;
  }
  return widths.length;
}

/** The places of the tabs that are shown. */
export function visiblePlaces(count: number, active: number, limit: number): ReadonlySet<number> {
  const shown = Math.min(count, Math.max(1, limit));
  return new Set(Array.from({ length: shown }, (_, place) => (place === shown - 1 ? Math.max(place, active) : place)));
}
