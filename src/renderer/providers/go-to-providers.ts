import type { ModelRoute } from '../../shared/models/model-route.ts';
import { createStore } from '../store.ts';
import { raise } from '../window-events.ts';

/** What the user comes to the page for: the saved models, or a key, known by its route or by its name in `.env`. */
export type ProvidersErrand = { at: 'models' } | { at: 'key'; route?: ModelRoute; variable?: string };

/** Waits here until the page, which may not be loaded yet, takes it. */
export const providersErrand = createStore<ProvidersErrand | undefined>(undefined);

export function goToProviders(errand?: ProvidersErrand): void {
  providersErrand.set(errand);
  raise('navigation:goto', 'providers');
}
