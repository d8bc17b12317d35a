import { createContext, useContext, useRef } from 'react';
import { createPortal } from 'react-dom';
import { Button, useLostFocus } from '../ui/index.ts';

/** The place in the settings' header; null until it is drawn, and absent for a pane that stands alone. */
export const HeadingPlaceContext = createContext<HTMLElement | null | undefined>(undefined);

interface PaneHeadingProps {
  title: string;
  note?: string;
  back?: { label: string; onClick(): void };
}

/** Heads one view of a pane, in place of the section's name. */
export function PaneHeading({ title, note, back }: PaneHeadingProps) {
  const place = useContext(HeadingPlaceContext);
  const heading = useRef<HTMLHeadingElement>(null);
  // The button that led here went with the view before.
  useLostFocus(() => heading.current);

  const content = (
    <>
      {back && (
        <Button kind="quiet" size="small" onClick={back.onClick}>
          {back.label}
        </Button>
      )}
      <div className="fill">
        <h3 ref={heading} tabIndex={-1}>
          {title}
        </h3>
        {note && <p className="note soft">{note}</p>}
      </div>
    </>
  );
  return place === undefined ? content : place && createPortal(content, place);
}
