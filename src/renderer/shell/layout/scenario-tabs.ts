import type { ConnectionMode } from '../../../shared/engine/connection.ts';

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
