import { useEffect, useEffectEvent, useState } from 'react';
import { onWindowEvent } from '../../window-events.ts';
import { linkedAddress } from './address.ts';

const HOME_PAGE = 'https://www.bing.com/';

/** Whether a chat shows its preview, and where it was last sent. Links come to the chat that is in sight. */
export function useWebPreview(inSight: boolean, openFile: (link: string) => void) {
  const [shown, setShown] = useState<false | 'by-link' | 'by-button'>(false);
  // A record, so that the same link leads there a second time too.
  const [destination, setDestination] = useState({ url: HOME_PAGE });

  const follow = useEffectEvent(openFile);
  useEffect(() => {
    if (!inSight) return;
    return onWindowEvent('web-preview:navigate', (event) => {
      const url = linkedAddress(event.detail);
      event.preventDefault();
      if (url === null) return follow(event.detail);
      setDestination({ url });
      setShown((now) => now || 'by-link');
    });
  }, [inSight]);

  return { shown, destination, toggle: () => setShown(!shown && 'by-button') };
}
