import { type CSSProperties, Fragment, type KeyboardEvent, type MouseEvent, useState } from 'react';
import { Icon } from './icon.tsx';
import { type TreeNode, treeStep, visibleRows } from './tree-walk.ts';

export interface TreeProps {
  label: string;
  nodes: readonly TreeNode[];
  /** The ids of the open branches. */
  expanded: ReadonlySet<string>;
  onToggle(node: TreeNode, open: boolean): void;
  /** A leaf was pressed. */
  onOpen(node: TreeNode): void;
  /** The id of the leaf that is shown elsewhere. */
  current?: string;
  /** See `menuPlace` and `MenuAt`. */
  onContextMenu?(node: TreeNode, event: MouseEvent<HTMLElement>): void;
}

/** Nested things, like files. It is one stop of the Tab key; arrows and first letters move inside it. */
export function Tree({ label, nodes, expanded, onToggle, onOpen, current, onContextMenu }: TreeProps) {
  const [focused, setFocused] = useState<string>();
  const rows = visibleRows(nodes, expanded);
  const at = Math.max(
    0,
    rows.findIndex(({ node }) => node.id === (focused ?? current)),
  );

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const row = rows[at];
    const step = treeStep(rows, at, event.key, event.currentTarget.matches(':dir(rtl)'));
    const onRow = (event.target as Element).matches('[role="treeitem"]');
    if (!row || !step || !onRow || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    if (step === 'toggle') onToggle(row.node, !row.open);
    else event.currentTarget.querySelectorAll<HTMLElement>('[role="treeitem"]')[step.to]?.focus();
  }

  return (
    <div className="tree" role="tree" aria-label={label} onKeyDown={onKeyDown}>
      {rows.map(({ node, depth, place, open }, index) => (
        <Fragment key={node.id}>
          <button
            type="button"
            role="treeitem"
            className="row"
            style={{ '--deep': depth } as CSSProperties}
            tabIndex={index === at ? 0 : -1}
            aria-level={depth + 1}
            aria-posinset={place[0]}
            aria-setsize={place[1]}
            aria-expanded={open}
            aria-selected={node.id === current}
            data-tip={node.label}
            onFocus={() => setFocused(node.id)}
            onClick={() => (open === undefined ? onOpen(node) : onToggle(node, !open))}
            onContextMenu={(event) => onContextMenu?.(node, event)}
          >
            <Icon name="next" className="turn" />
            <Icon name={node.icon ?? (node.children ? 'folder' : 'file')} />
            <span className="fill cut" dir="auto">
              {node.label}
            </span>
          </button>
          {open && node.note && (
            <div className="note faint" role="status" style={{ '--deep': depth + 1 } as CSSProperties}>
              {node.note}
            </div>
          )}
        </Fragment>
      ))}
    </div>
  );
}
