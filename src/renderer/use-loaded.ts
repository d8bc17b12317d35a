import { useCallback, useEffect, useState } from 'react';
import { refusalOf } from './refusal.ts';
import { useLatest } from './use-latest.ts';

interface Loaded<Value> {
  /** The last answer; it stays when a later reading fails. */
  value?: Value;
  /** What the last reading's failure said; undefined when it didn't fail. */
  failure?: string;
  /** Never rejects. `read` hears that it is asked again. */
  reload(): Promise<void>;
}

/** Reads whenever `wanted` becomes true or `read` changes. Only the newest reading counts. */
export function useLoaded<Value>(read: (again: boolean) => Promise<Value>, wanted = true): Loaded<Value> {
  const [state, setState] = useState<Omit<Loaded<Value>, 'reload'>>({});
  const begin = useLatest();
  const load = useCallback(
    async (again: boolean) => {
      const isNewest = begin();
      setState(({ value }) => ({ value }));
      try {
        const value = await read(again);
        if (isNewest()) setState({ value });
      } catch (error) {
        if (isNewest()) setState(({ value }) => ({ value, failure: refusalOf(error) }));
      }
    },
    [begin, read],
  );
  useEffect(() => {
    if (wanted) void load(false);
  }, [wanted, load]);
  return { ...state, reload: () => load(true) };
}
