import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { SETTLING_MS } from './settled.ts';

interface ChangeGuardProps {
  /** Another value is another set of buttons in the same place. Undefined stands for none. */
  of: unknown;
  /** Where many quick clicks are meant, only as long as a double click takes. */
  settlingMs?: number;
  children: ReactNode;
}

/** Around buttons that take each other's place, as "Start" and "Stop": a second click does nothing on the new one. */
export function ChangeGuard({ of: value, settlingMs = SETTLING_MS, children }: ChangeGuardProps) {
  const last = useRef({ value, changedAt: Number.NEGATIVE_INFINITY });
  useLayoutEffect(() => {
    const { value: before, changedAt } = last.current;
    if (before === value) return;
    last.current = { value, changedAt: before === undefined ? changedAt : performance.now() };
  }, [value]);
  return (
    <span
      className="change-guard"
      onClickCapture={(event) => {
        if (event.timeStamp - last.current.changedAt < settlingMs) event.stopPropagation();
      }}
    >
      {children}
    </span>
  );
}
