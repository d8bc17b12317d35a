import type { CSSProperties } from 'react';

/** As much of a cell's element as is needed here. */
interface CellNode {
  value?: unknown;
  children?: readonly CellNode[];
}

/** In units of the font's size. What is as long or longer may be broken into lines of this width. */
const MOST = 9;
const WIDE = /[\u2e80-\uffdc]/;

function textOf(node: CellNode): string {
  return typeof node.value === 'string' ? node.value : (node.children ?? []).map(textOf).join('');
}

/** Chinese can be broken anywhere, so beside a long address its cells would be a character wide. */
export function cellStyle(cell: CellNode | undefined): CSSProperties {
  let width = 0;
  for (const letter of cell ? textOf(cell).slice(0, 2 * MOST) : '') width += WIDE.test(letter) ? 1 : 0.5;
  return width < MOST ? { whiteSpace: 'nowrap' } : { minInlineSize: `calc(${MOST}em + var(--space-3))` };
}
