import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { all, onWindowEvent } from '../../window-events.ts';
import { createTransport } from './transport.ts';
import type { DashboardChatTransport, DashboardTransportOptions } from './types.ts';

/** The chat tab's connection to its engine, for as long as its page is mounted. */
export function useDashboardChatTransport(options: DashboardTransportOptions): DashboardChatTransport {
  const [transport] = useState(() => createTransport(options));
  const view = useSyncExternalStore(transport.subscribe, transport.view);

  // Before the page's own effects: these may already send.
  useLayoutEffect(() => transport.update(options));

  useEffect(
    () =>
      all(
        window.ostrelAPI.onRootContextInvalidated(transport.reset),
        window.ostrelAPI.onModelLibraryChanged(transport.noteSavedModels),
        onWindowEvent('auth:changed', transport.reset),
        transport.close,
      ),
    [transport],
  );

  const { enabled } = options;
  return useMemo(() => ({ ...transport, ...view, enabled }), [transport, view, enabled]);
}
