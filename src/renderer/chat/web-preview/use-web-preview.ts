import { useEffect, useState } from 'react';
import { linkedAddress } from './address.ts';

const HOME_PAGE = 'https://www.bing.com/';

/** Whether a chat shows its preview, and where it was last sent. Links come to the chat that is in sight. */
export function useWebPreview(inSight: boolean) {
  const [shown, setShown] = useState<false | 'by-link' | 'by-button'>(false);
  // A record, so that the same link leads there a second time too.
  const [destination, setDestination] = useState({ url: HOME_PAGE });

  useEffect(() => {
    if (!inSight) return;
    function onLink(event: Event): void {
      const url = linkedAddress((event as CustomEvent<unknown>).detail);
      if (url === null) return;
      event.preventDefault();
      setDestination({ url });
      setShown((now) => now || 'by-link');
    }
    document.addEventListener('web-preview:navigate', onLink);
    return () => document.removeEventListener('web-preview:navigate', onLink);
  }, [inSight]);

  return { shown, destination, toggle: () => setShown(!shown && 'by-button') };
}
