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
    function onKey(event: KeyboardEvent): void {
      const { key, ctrlKey, metaKey } = event;
      if (key === 'Control' || key === 'Meta') return;
      if (!(ctrlKey || metaKey)) end();
      else if (letterOf(event) === 'F') begin(); // Others, like the one that copies, need what was found.
    }
    addEventListener('keydown', onKey, options);
    addEventListener('pointerdown', () => end(), options);
    // While its bar has the focus, one only looks around between two places.
    addEventListener('wheel', () => document.hasFocus() && end(), options);
    return () => ended.abort();
  }, []);
}
