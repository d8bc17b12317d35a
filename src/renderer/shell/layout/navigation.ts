import type { WindowEvents } from '../../window-events.ts';
import { PAGES } from './pages.tsx';
import { SCENARIOS_PAGE, type Workspace } from './workspace.ts';

/**
 * Shows what "navigation:goto" asks for. The skills or tools of the active profile are taken, so that the sender can get
 * out of the way.
 */
export function followNavigation(workspace: Workspace, event: CustomEvent<WindowEvents['navigation:goto'][0]>): void {
  const { detail } = event;
  if (detail === 'discover' || detail === 'skills') workspace.openExtension('plaza');
  else if (detail === 'chat') workspace.tabs.showActive();
  else if (typeof detail === 'string') {
    const known = detail === SCENARIOS_PAGE || PAGES.some((page) => page.name === detail);
    if (known) workspace.goTo(detail);
  } else if (detail.profile === workspace.get().activeProfile) {
    workspace.openExtension(detail.target === 'skills' ? 'plaza' : 'mcps', detail.target === 'skills');
    event.preventDefault();
  }
}
