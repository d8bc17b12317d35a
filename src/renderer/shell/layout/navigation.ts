import { PAGES } from './pages.tsx';
import { SCENARIOS_PAGE, type Workspace } from './workspace.ts';

/**
 * Answers the window event "navigation:goto". Its detail is a page's name, or `{ target, profile }` for the skills or
 * tools of the active profile; that form is cancelled when it was taken, so that its sender can get out of the way.
 */
export function followNavigation(workspace: Workspace, event: CustomEvent<unknown>): void {
  const { detail } = event;
  if (detail === 'discover' || detail === 'skills') workspace.openExtension('plaza');
  else if (typeof detail === 'string') {
    const known = detail === 'chat' || detail === SCENARIOS_PAGE || PAGES.some((page) => page.name === detail);
    if (known) workspace.goTo(detail);
  } else if (detail && event.cancelable) {
    const { target, profile } = detail as { target?: unknown; profile?: unknown };
    if (profile !== workspace.get().activeProfile || (target !== 'skills' && target !== 'tools')) return;
    workspace.openExtension(target === 'skills' ? 'plaza' : 'mcps', target === 'skills');
    event.preventDefault();
  }
}
