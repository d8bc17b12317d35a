import type { OstrelApi } from '../../bridge/index.ts';

export const AUTH_CHANGED_EVENT = 'auth:changed';
export const BALANCE_REFRESH_EVENT = 'balance:refresh';
export const LOGIN_GATE_OPEN_EVENT = 'login-gate:open';

/** Says that somebody signed in or out. Everyone who shows something of an account reads it anew. */
export const signalAuthChanged = () => void window.dispatchEvent(new Event(AUTH_CHANGED_EVENT));

/** Calls `refresh` when the user signs in or out, or the connection changes. */
export function subscribeLoginGateRefresh(
  bridge: Pick<OstrelApi, 'onRelayManagedLoginRequiredChanged' | 'onConnectionConfigChanged'>,
  refresh: () => void,
): () => void {
  window.addEventListener(AUTH_CHANGED_EVENT, refresh);
  const offs = [bridge.onRelayManagedLoginRequiredChanged(refresh), bridge.onConnectionConfigChanged(refresh)];
  return () => {
    window.removeEventListener(AUTH_CHANGED_EVENT, refresh);
    for (const off of offs) off();
  };
}
