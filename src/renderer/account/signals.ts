import type { OstrelApi } from '../../bridge/index.ts';
import { all, type Off, onWindowEvent } from '../window-events.ts';

/** Calls `refresh` when the user signs in or out, or the connection changes. */
export function subscribeLoginGateRefresh(
  bridge: Pick<OstrelApi, 'onRelayManagedLoginRequiredChanged' | 'onConnectionConfigChanged'>,
  refresh: () => void,
): Off {
  return all(
    onWindowEvent('auth:changed', refresh),
    bridge.onRelayManagedLoginRequiredChanged(refresh),
    bridge.onConnectionConfigChanged(refresh),
  );
}
