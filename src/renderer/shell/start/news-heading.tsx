import { type ReactNode, useEffect, useRef } from 'react';

/** The title of a screen that nobody has asked for. It takes the focus, so that it is read out, unless the user comes `back`. */
export function NewsHeading({ back, children }: { back: boolean; children: ReactNode }) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    if (!back) heading.current?.focus({ focusVisible: false });
  }, [back]);
  return (
    <h1 ref={heading} tabIndex={-1}>
      {children}
    </h1>
  );
}
