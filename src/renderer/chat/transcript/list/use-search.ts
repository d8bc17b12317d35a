import { useEffect, useEffectEvent } from 'react';
import { letterOf } from '../../../../shared/letter-of.ts';

/**
 * Tells when the browser's search begins, and when the user is back in the page. Its bar has the keys meanwhile, and
 * nothing else tells of it.
 */
export function useSearch(onBegin: () => void, onEnd: () => void): void {
  const begin = useEffectEvent(onBegin);
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    const ended = new AbortController();
    const options = { capture: true, passive: true, signal: ended.signal };
    const onRest = () => end();
    function onKey(event: KeyboardEvent): void {
      const { key, ctrlKey, metaKey } = event;
      if (key === 'Control' || key === 'Meta') return;
      if (!(ctrlKey || metaKey)) end();
      // Others, like the one that copies, need what was found.
      else if (letterOf(event) === 'F') {
        removeEventListener('scrollend', onRest, options);
        begin();
      }
    }
    addEventListener('keydown', onKey, options);
    addEventListener('pointerdown', () => end(), options);
    function onWheel(): void {
      // While its bar has the focus, one only looks around between two places. And a glide would overrule the place
      // that the list keeps, until it rests.
      if (document.hasFocus()) addEventListener('scrollend', onRest, { ...options, once: true });
    }
    addEventListener('wheel', onWheel, options);
    return () => ended.abort();
  }, []);
}
