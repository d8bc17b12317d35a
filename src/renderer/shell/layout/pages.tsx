import type { ComponentType } from 'react';
import { Kanban } from '../../boards/index.ts';
import { fetched } from '../../fetched.tsx';
import { GatewayPage } from '../../messaging/index.ts';
import { Office } from '../../office/index.ts';
import { Schedules } from '../../schedules/index.ts';
import type { IconName } from '../../ui/index.ts';
import { AgentsPage } from './agents-page.tsx';
import { ProvidersPage } from './providers-page.tsx';
import { ToolsPage } from './tools-page.tsx';

interface PageProps {
  profile: string;
  /** Names the engine: what is typed for one is never offered to another. */
  connection: string;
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
  /** The page is about all profiles, so it stays as it is when another becomes the active one. */
  spansProfiles?: boolean;
  /** The key of the page's name in the notice that stands in its place while the engine is reached by its address. */
  notRemote?: string;
  /** The key of what that notice says of the way round. */
  remoteHint?: string;
}

/** The pages beside the chat. Each subsystem that gets one adds its line; the navigation follows. */
export const PAGES: readonly PageEntry[] = [
  {
    name: 'agents',
    labelKey: 'agents.manageProfiles',
    icon: 'people',
    place: 'management',
    Page: AgentsPage,
    spansProfiles: true,
    notRemote: 'agents.title',
  },
  {
    name: 'providers',
    labelKey: 'navigation.providers',
    icon: 'key',
    place: 'management',
    Page: ProvidersPage,
    notRemote: 'navigation.providers',
  },
  {
    name: 'kanban',
    labelKey: 'navigation.kanban',
    icon: 'board',
    place: 'pinned',
    Page: Kanban,
    notRemote: 'navigation.kanban',
  },
  { name: 'schedules', labelKey: 'navigation.schedules', icon: 'clock', place: 'pinned', Page: Schedules },
  {
    name: 'tools',
    labelKey: 'navigation.tools',
    icon: 'wrench',
    place: 'management',
    Page: ToolsPage,
    notRemote: 'navigation.tools',
  },
  {
    name: 'memory',
    labelKey: 'navigation.memory',
    icon: 'data',
    place: 'management',
    Page: fetched(async () => (await import('../../memory/index.ts')).Memory),
    notRemote: 'navigation.memory',
  },
  {
    name: 'gateway',
    labelKey: 'navigation.gateway',
    icon: 'plug',
    place: 'management',
    Page: GatewayPage,
    notRemote: 'navigation.gateway',
    remoteHint: 'gateway.pairing.notByAddress',
  },
  { name: 'office', labelKey: 'navigation.office', icon: 'building', place: 'management', Page: Office },
];
