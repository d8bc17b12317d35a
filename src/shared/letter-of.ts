/**
 * The letter or digit of a shortcut, as a capital: as printed on a Latin layout, else the one at that place of the
 * keyboard, as browsers do it. A comma is a shortcut of its own, also where it has the place of the W.
 */
export function letterOf({ key, code }: { key: string; code: string }): string | null {
  if (/^[a-z]$/i.test(key)) return key.toUpperCase();
  return key === ',' ? null : (/^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? null);
}
