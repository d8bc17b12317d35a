import type { ComponentType } from 'react';
import type { IconName } from '../../ui/index.ts';

export interface PageProps {
  profile: string;
  /** The page is in front; hidden ones keep what they hold. */
  visible: boolean;
}

export interface PageEntry {
  name: string;
  labelKey: string;
  icon: IconName;
  /** "pinned" stands at the top of the sidebar, "management" in the menu at its foot. */
  place: 'pinned' | 'management';
  Page: ComponentType<PageProps>;
}

/** The pages beside the chat. Each subsystem that gets one adds its line; the navigation follows. */
export const PAGES: readonly PageEntry[] = [];
