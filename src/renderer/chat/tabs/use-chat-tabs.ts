import { useSyncExternalStore } from 'react';
import type { TabsView } from './state.ts';
import type { ChatTabs } from './tabs.ts';

/** The tabs as they stand; redraws with every change. */
export function useChatTabs(tabs: ChatTabs): TabsView {
  return useSyncExternalStore(tabs.subscribe, tabs.view);
}
