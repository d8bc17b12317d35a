import { useCallback, useEffect, useRef, useState } from 'react';

export interface Reading<Value> {
  /** Absent until the first answer; a later reading leaves it in place until its own has come. */
  value?: Value;
  /** Nothing could be read so far. */
  failed: boolean;
  /** Never rejects. */
  reload(): Promise<void>;
}

/** Reads whenever it comes into view. Only the newest reading counts. `read` has to stay the same function. */
export function useReading<Value>(read: () => Promise<Value>, visible: boolean): Reading<Value> {
  const [state, setState] = useState<Omit<Reading<Value>, 'reload'>>({ failed: false });
  const newest = useRef(0);
  const reload = useCallback(async () => {
    const mine = ++newest.current;
    const value = await read().catch(() => undefined); // What was read before stays.
    if (mine !== newest.current) return;
    setState((old) => (value === undefined ? { ...old, failed: old.value === undefined } : { value, failed: false }));
  }, [read]);
  useEffect(() => {
    if (visible) void reload();
  }, [visible, reload]);
  return { ...state, reload };
}
