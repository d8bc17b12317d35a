import { type CSSProperties, Fragment, type KeyboardEvent, type MouseEvent, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { isWalking } from './focus.ts';
import { Icon } from './icon.tsx';
import { placeRows, type TreeNode, type TreeRow, treeStep, visibleRows } from './tree-walk.ts';

interface TreeProps {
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

/** Height of a row and of a note, in pixels. */
const LINE = 26;
/** Lines are drawn in steps of this many, so that not every scrolled pixel redraws. */
const STEP = 20;

/** Nested things, like files; only those in sight are drawn. It is one stop of the Tab key; arrows and first letters move inside it. */
export function Tree({ label, nodes, expanded, onToggle, onOpen, current, onContextMenu }: TreeProps) {
  const [focused, setFocused] = useState<string>();
  const [scrolled, setScrolled] = useState(0);
  const { rows, lines, total } = useMemo(() => placeRows(visibleRows(nodes, expanded)), [nodes, expanded]);
  const at = useMemo(
    () =>
      Math.max(
        0,
        rows.findIndex(({ node }) => node.id === (focused ?? current)),
      ),
    [rows, focused, current],
  );
  const stop = useRef<HTMLButtonElement>(null);

  // No tree is higher than the screen, so its own height need not be followed.
  const inSight = Math.ceil(Math.max(window.screen.height, window.innerHeight) / LINE);
  const from = Math.min(scrolled, total - inSight) - STEP;
  const first = Math.max(
    0,
    lines.findIndex((line) => line >= from),
  );
  const drawn = [...rows.slice(first, first + inSight + 3 * STEP).keys()].map((offset) => first + offset);
  // The row that has the focus, or would get it, stays wherever it is.
  if (rows.length > 0 && !drawn.includes(at)) drawn.splice(at < first ? 0 : drawn.length, 0, at);

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const row = rows[at];
    const step = treeStep(rows, at, event.key, event.currentTarget.matches(':dir(rtl)'));
    const onRow = (event.target as Element).matches('[role="treeitem"]');
    // Whoever has pressed a row means no other one by a letter.
    const isTyped = event.key.length === 1 && !isWalking();
    if (!row || !step || !onRow || isTyped || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    if (step === 'toggle') return onToggle(row.node, !row.open);
    flushSync(() => setFocused(rows[step.to]?.node.id));
    stop.current?.focus();
  }

  return (
    <div
      className="tree"
      role="tree"
      aria-label={label}
      style={{ '--lines': total, '--tree-line': `${LINE}px` } as CSSProperties}
      onKeyDown={onKeyDown}
      onScroll={(event) => setScrolled(Math.floor(event.currentTarget.scrollTop / LINE / STEP) * STEP)}
    >
      {drawn.map((index) => {
        const { node, depth, place, open } = rows[index] as TreeRow;
        const line = lines[index] as number;
        return (
          <Fragment key={node.id}>
            <button
              ref={index === at ? stop : undefined}
              type="button"
              role="treeitem"
              className="row"
              style={{ '--deep': depth, '--at': line } as CSSProperties}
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
              <div
                className="note faint cut"
                role="status"
                style={{ '--deep': depth + 1, '--at': line + 1 } as CSSProperties}
              >
                {node.note}
              </div>
            )}
          </Fragment>
        );
      })}
    </div>
  );
}
