import { useCallback, useEffect, useRef } from 'react';

/** For an action of several steps: another profile or connection unmounts the page, and its next step must not go out. */
export function useMounted(): () => boolean {
  const mounted = useRef(true);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  return useCallback(() => mounted.current, []);
}
