import { useEffect, useState } from 'react';

/** A press that comes sooner after a change was meant for what stood there before. */
export const SETTLING_MS = 600;

/** True once whoever asks has stood on the screen for long enough to be meant by a press. */
export function useSettled(): boolean {
  const [settled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setSettled, SETTLING_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return settled;
}
