import { useEffect, useState } from 'react';
import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';

/** What is known of the local engine's health; null while nothing is. */
export function useBackendSelfCheck(): BackendSelfCheck | null {
  const [record, setRecord] = useState<BackendSelfCheck | null>(null);

  useEffect(() => {
    const api = window.ostrelAPI;
    let revision = 0;
    function replace(next: BackendSelfCheck | null): void {
      revision += 1;
      setRecord(next);
    }
    async function read(): Promise<void> {
      const asked = ++revision;
      const found = await api.getBackendSelfCheck().catch(() => null); // shown as "unavailable"
      if (asked === revision) setRecord(found ?? null);
    }
    const subscriptions = [
      api.onBackendSelfCheckChanged(replace),
      api.onConnectionConfigChanged(read),
      api.onRootContextInvalidated(() => replace(null)),
    ];
    void read();
    return () => {
      revision += 1;
      for (const off of subscriptions) off();
    };
  }, []);

  return record;
}
