import { type DragEvent, type ReactNode, useState } from 'react';
import { classes } from './classes.ts';

interface DropZoneProps {
  /** Gets what was dropped; it must be read before the first `await`. */
  onDrop(files: File[], transfer: DataTransfer): void;
  disabled?: boolean;
  /** Buttons that choose the same without dragging. */
  actions: ReactNode;
  error?: ReactNode;
  /** What may be dropped. */
  children: ReactNode;
}

/** A place to drop files. */
export function DropZone({ onDrop, disabled, actions, error, children }: DropZoneProps) {
  const [over, setOver] = useState(false);

  /** Says whether the files are wanted. Left to itself, the browser would open them in place of the page. */
  function claim(event: DragEvent): boolean {
    if (!event.dataTransfer.types.includes('Files')) return false;
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = disabled ? 'none' : 'copy';
    return !disabled;
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons do the same by keyboard.
    <div
      className={classes('drop', over && 'over')}
      onDragOver={(event) => setOver(claim(event))}
      onDragLeave={(event) => event.currentTarget.contains(event.relatedTarget as Node | null) || setOver(false)}
      onDrop={(event) => {
        setOver(false);
        if (claim(event)) onDrop([...event.dataTransfer.files], event.dataTransfer);
      }}
    >
      <span className="fill">{children}</span>
      {actions}
      {error && (
        <span className="note bad" role="alert">
          {error}
        </span>
      )}
    </div>
  );
}
