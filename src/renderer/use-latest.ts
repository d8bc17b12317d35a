import { useCallback, useEffect, useRef } from 'react';

/** `begin()` answers a test: whether this is still the newest request of its kind, and its asker is still there. */
export function useLatest(): () => () => boolean {
  const newest = useRef<object>(undefined);
  useEffect(
    () => () => {
      newest.current = undefined;
    },
    [],
  );
  return useCallback(() => {
    const request = {};
    newest.current = request;
    return () => newest.current === request;
  }, []);
}
