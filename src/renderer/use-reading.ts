import { useCallback, useEffect, useState } from 'react';
import { refusalOf } from './refusal.ts';
import { useLatest } from './use-latest.ts';

interface Answer<Value> {
  value?: Value;
  /** What the last reading's failure said; undefined when it didn't fail. */
  failure?: string;
}

export interface Reading<Value> extends Answer<Value> {
  /** Never rejects. `read` hears that it is asked again. */
  reload(): Promise<void>;
}

interface ReadingOptions {
  /** Nothing is read while this is false, as for a page that is out of sight. */
  wanted?: boolean;
  /** Whether an answer stays until there is one to the next question. Until the same one is answered anew, each does. */
  staysMeanwhile?: boolean;
}

/** Reads whenever it becomes wanted and whenever `read` changes, which is the question. Only the newest reading counts. */
export function useReading<Value>(
  read: (again: boolean) => Promise<Value>,
  { wanted = true, staysMeanwhile = true }: ReadingOptions = {},
): Reading<Value> {
  const [held, setHeld] = useState<Answer<Value> & { read?: unknown }>({});
  const begin = useLatest();
  const load = useCallback(
    async (again: boolean) => {
      const isNewest = begin();
      const hold = (answer: Answer<Value>) => {
        if (!isNewest()) return;
        setHeld((before) => {
          const value = staysMeanwhile || before.read === read ? before.value : undefined;
          return { value, ...answer, read };
        });
      };
      hold({});
      try {
        hold({ value: await read(again) });
      } catch (error) {
        hold({ failure: refusalOf(error) });
      }
    },
    [begin, read, staysMeanwhile],
  );
  useEffect(() => {
    if (wanted) void load(false);
  }, [wanted, load]);
  const reload = useCallback(() => load(true), [load]);
  const { value, failure } = staysMeanwhile || held.read === read ? held : {};
  return { value, failure, reload };
}
