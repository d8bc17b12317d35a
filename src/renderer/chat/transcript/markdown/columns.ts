/** The column in which a line's first sign stands, as Markdown counts it. */
export function columnOf(line: string): number {
  let column = 0;
  for (const sign of line) {
    if (sign === '\t') column += 4 - (column % 4);
    else if (sign === ' ') column++;
    else break;
  }
  return column;
}
