import { useSyncExternalStore } from 'react';
import { readItem, writeItem } from '../storage.ts';
import { createStore, useStore } from '../store.ts';
import { onWindowEvent } from '../window-events.ts';

const ROOM_FOR_THE_CHAT = 360;
const onWindowResize = (listener: () => void) => onWindowEvent('resize', listener);

/** By storage key. The panels of hidden chats stay mounted, and follow from here. */
const chosenWidths = createStore<Readonly<Record<string, number>>>({});

/** What a `SidePanel` needs to keep its width, one for all chats. */
export function usePanelWidth(storageKey: string, min: number, usual: number) {
  const width = useStore(chosenWidths, (all) => all[storageKey]) ?? (Number(readItem(storageKey)) || usual);
  const onResize = (next: number) => chosenWidths.update((all) => ({ ...all, [storageKey]: next }));
  const max = Math.max(min, useSyncExternalStore(onWindowResize, () => window.innerWidth) - ROOM_FOR_THE_CHAT);
  return { width, min, max, onResize, onResizeEnd: (last: number) => writeItem(storageKey, String(last)) };
}
