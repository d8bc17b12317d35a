import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Boundary } from './boundary.tsx';
import { classes } from './classes.ts';

interface SidePanelProps {
  /** Its name for screen readers. */
  label: string;
  width: number;
  min: number;
  max: number;
  onResize(width: number): void;
  /** The divider was let go, or moved by a key: the time to keep the width. */
  onResizeEnd?(width: number): void;
  /** Title and buttons in its first line. */
  header?: ReactNode;
  className?: string;
  children: ReactNode;
}

const STEP = 16;

/** The panel stands at the line's end, so it grows towards its start. */
const growth = (grip: Element) => (grip.matches(':dir(rtl)') ? 1 : -1);

/** A panel at the end of a page. Its divider moves by pointer, arrows (with Shift faster), Home and End. */
export function SidePanel({ label, min, max, onResize, onResizeEnd, header, className, ...props }: SidePanelProps) {
  const { t } = useI18n();
  const held = useRef<{ x: number; width: number }>(undefined);
  const within = (wanted: number) => Math.round(Math.max(min, Math.min(max, wanted)));
  const width = within(props.width);

  function onPointerDown(event: PointerEvent) {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    held.current = { x: event.clientX, width };
  }

  function onPointerMove({ clientX, currentTarget }: PointerEvent) {
    if (held.current) onResize(within(held.current.width + (clientX - held.current.x) * growth(currentTarget)));
  }

  function letGo() {
    held.current = undefined;
    onResizeEnd?.(width);
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = STEP * (event.shiftKey ? 4 : 1) * growth(event.currentTarget);
    const wanted = { ArrowLeft: width - step, ArrowRight: width + step, Home: min, End: max }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    onResize(within(wanted));
    onResizeEnd?.(within(wanted));
  }

  return (
    <aside className={classes('side', className)} aria-label={label} style={{ inlineSize: width }}>
      <hr
        className="grip"
        tabIndex={0}
        aria-label={t('common.resize')}
        data-tip={t('common.resize')}
        aria-orientation="vertical"
        aria-valuenow={width}
        aria-valuemin={min}
        aria-valuemax={max}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onLostPointerCapture={letGo}
        onKeyDown={onKeyDown}
      />
      {header && <header>{header}</header>}
      <Boundary>{props.children}</Boundary>
    </aside>
  );
}
