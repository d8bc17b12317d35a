import type { ComponentType } from 'react';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { Discover } from '../../skills/index.ts';
import { McpPane } from './tools-page.tsx';

export const SCENARIO_TABS = ['scenarios', 'plaza', 'extensions', 'mcps'] as const;
export type ScenarioTab = (typeof SCENARIO_TABS)[number];
/** The tabs that add to what an agent can do. */
export type ExtensionTab = Exclude<ScenarioTab, 'scenarios'>;

export interface ExtensionPaneProps {
  profile: string;
  profileLabel: string;
  /** Absent until the connection has been read. */
  mode?: ConnectionMode;
  /** The chosen one of the pane's own tabs; its first while another pane is shown. */
  activeTab: ExtensionTab;
  visible: boolean;
  /** Another number each time that the managed skills are asked for. */
  managedSkillEntry?: number;
}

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
