/** Tables aren't read aloud. */

const DELIMITER_CELL = /^:?-{3,}:?$/;

/**
 * Drops each table whole: a header row, a delimiter row with as many cells at the same quote
 * depth, and the rows that follow at that depth.
 */
export function stripMarkdownTables(text: string): string {
  const lines = text.split(/\r\n?|\n/);
  const rows = lines.map(parseMarkdownTableRow);
  const inTable = new Set<number>();
  for (let at = 1; at < lines.length; at++) {
    const [header, row] = [rows[at - 1], rows[at]];
    if (!header || !row?.cells.every((cell) => DELIMITER_CELL.test(cell))) continue;
    if (header.cells.length !== row.cells.length || header.blockquoteDepth !== row.blockquoteDepth) continue;
    inTable.add(at - 1);
    // Starts at the delimiter row and stops at the first line that is no row or has another depth.
    // After '> 1 | 2', the line 'c | d' has depth 0 and stays.
    for (; rows[at]?.blockquoteDepth === row.blockquoteDepth; at++) inTable.add(at);
  }
  return lines.filter((_, index) => !inTable.has(index)).join('\n');
}

function parseMarkdownTableRow(line: string): { blockquoteDepth: number; cells: string[] } | null {
  const quotes = /^(?: {0,3}> ?)*/.exec(line)?.[0] ?? '';
  const rest = line.slice(quotes.length);
  if (/^(?: {0,3}\t| {4})/.test(rest)) return null; // indented: that is code
  const cells = splitMarkdownTableCells(rest.trim());
  if (cells.length < 2) return null;
  const leading = cells[0] === '';
  const trailing = cells.at(-1) === '';
  const inner = cells.slice(Number(leading), trailing ? -1 : undefined);
  // A single cell needs pipes on both sides: '| a |' is a row, 'a |' isn't.
  const isRow = inner.length >= 2 || (inner.length === 1 && leading && trailing);
  return isRow ? { blockquoteDepth: quotes.split('>').length - 1, cells: inner } : null;
}

/** At each pipe behind an even number of backslashes. */
const splitMarkdownTableCells = (row: string) => row.split(/\|(?<=(?<!\\)(?:\\\\)*\|)/).map((cell) => cell.trim());
