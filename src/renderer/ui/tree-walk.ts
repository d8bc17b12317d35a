import type { ReactNode } from 'react';
import type { IconName } from './icon.tsx';

export interface TreeNode {
  /** Unique in the whole tree. */
  id: string;
  label: string;
  icon?: IconName;
  /** Makes it a branch. One whose children aren't read yet has an empty list. */
  children?: readonly TreeNode[];
  /** Stands under an open branch: that it is being read, is empty or can't be read. */
  note?: ReactNode;
}

export interface TreeRow {
  node: TreeNode;
  parent?: string;
  depth: number;
  /** Its place among its siblings, from 1, and their number. */
  place: [at: number, of: number];
  /** Undefined for a leaf. */
  open?: boolean;
}

/** The rows that can be seen, from top to bottom. */
export function visibleRows(nodes: readonly TreeNode[], expanded: ReadonlySet<string>, above?: TreeRow): TreeRow[] {
  return nodes.flatMap((node, index) => {
    const row: TreeRow = {
      node,
      parent: above?.node.id,
      depth: above ? above.depth + 1 : 0,
      place: [index + 1, nodes.length],
      open: node.children && expanded.has(node.id),
    };
    return row.open ? [row, ...visibleRows(node.children ?? [], expanded, row)] : [row];
  });
}

/** The rows with the line that each stands on; a note takes a line of its own. */
export function placeRows(rows: TreeRow[]): { rows: TreeRow[]; lines: number[]; total: number } {
  let total = 0;
  const lines = rows.map(({ node, open }) => {
    const line = total;
    total += open && node.note ? 2 : 1;
    return line;
  });
  return { rows, lines, total };
}

/** What a key does on the row `at`; nothing if it isn't the tree's. A letter goes to the next name that begins so. */
export function treeStep(
  rows: readonly TreeRow[],
  at: number,
  key: string,
  rtl: boolean,
): { to: number } | 'toggle' | undefined {
  const row = rows[at];
  if (!row) return undefined;
  const go = (to: number) => ({ to: rows[to] ? to : at });
  const [inward, outward] = rtl ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
  if (key === inward) return row.open === false ? 'toggle' : go(rows[at + 1]?.parent === row.node.id ? at + 1 : at);
  if (key === outward) return row.open ? 'toggle' : go(rows.findIndex(({ node }) => node.id === row.parent));
  const along = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: rows.length - 1 }[key];
  if (along !== undefined) return go(along);
  if (!/^\S$/u.test(key)) return undefined;
  const begins = ({ node }: TreeRow) => node.label.toLowerCase().startsWith(key.toLowerCase());
  const later = rows.findIndex((other, index) => index > at && begins(other));
  return go(later === -1 ? rows.findIndex(begins) : later);
}
