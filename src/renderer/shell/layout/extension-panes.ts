import type { ComponentType } from 'react';
import { Discover } from '../../skills/index.ts';
import type { ExtensionPaneProps, ExtensionTab } from './scenario-tabs.ts';
import { McpPane } from './tools-page.tsx';

export interface ExtensionPane {
  tabs: readonly [ExtensionTab, ...ExtensionTab[]];
  Pane: ComponentType<ExtensionPaneProps>;
  /** It keeps what it holds from its first visit on; others exist only while they are shown. */
  kept?: boolean;
  /** The key of its name in the notice that stands in its place while the engine is reached by its address. */
  notRemote?: string;
}

/** What fills the tabs beside the scenarios. Another profile or connection makes a pane anew, as it does a page. */
export const EXTENSION_PANES: readonly ExtensionPane[] = [
  { tabs: ['plaza', 'extensions'], Pane: Discover, kept: true, notRemote: 'navigation.discover' },
  { tabs: ['mcps'], Pane: McpPane },
];
