import { useState, useSyncExternalStore } from 'react';
import { readItem, writeItem } from '../storage.ts';
import { onWindowEvent } from './subscriptions.ts';

const ROOM_FOR_THE_CHAT = 360;
const onWindowResize = (listener: () => void) => onWindowEvent('resize', listener);

/** What a `SidePanel` needs to keep its width, one for all chats. */
export function usePanelWidth(storageKey: string, min: number, usual: number) {
  const [width, onResize] = useState(() => Number(readItem(storageKey)) || usual);
  const max = Math.max(min, useSyncExternalStore(onWindowResize, () => window.innerWidth) - ROOM_FOR_THE_CHAT);
  return { width, min, max, onResize, onResizeEnd: (last: number) => writeItem(storageKey, String(last)) };
}
