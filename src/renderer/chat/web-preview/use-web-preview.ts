import { useEffect, useEffectEvent, useState } from 'react';
import { onWindowEvent } from '../../window-events.ts';
import { linkedAddress } from './address.ts';

const HOME_PAGE = 'https://www.bing.com/';

interface WebPreviewInput {
  inSight: boolean;
  /** Outlives the page, which goes when others are looked at. */
  kept: { web: boolean; url: string };
  openFile(link: string): void;
}

/** Whether a chat shows its preview, and where it was last sent. Links come to the chat that is in sight. */
export function useWebPreview({ inSight, kept, openFile }: WebPreviewInput) {
  const [shown, setShown] = useState<false | 'by-link' | 'by-button'>(kept.web && 'by-link');
  // A record, so that the same link leads there a second time too.
  const [destination, setDestination] = useState({ url: kept.url || HOME_PAGE });
  useEffect(() => {
    kept.web = shown !== false;
  }, [kept, shown]);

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

  function toggle(): void {
    if (!shown) setDestination({ url: kept.url || HOME_PAGE });
    setShown(!shown && 'by-button');
  }

  return { shown, destination, toggle };
}
