import { useEffect, useState } from 'react';
import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';
import { createLatest } from '../latest.ts';

/** What is known of the local engine's health: null when nothing is, undefined while it is being read. */
export function useBackendSelfCheck(): BackendSelfCheck | null | undefined {
  const [record, setRecord] = useState<BackendSelfCheck | null>();

  useEffect(() => {
    const api = window.ostrelAPI;
    const reads = createLatest();
    function replace(next: BackendSelfCheck | null): void {
      reads.forget();
      setRecord(next);
    }
    async function read(): Promise<void> {
      const isNewest = reads.begin();
      const found = await api.getBackendSelfCheck().catch(() => null); // shown as "unavailable"
      if (isNewest()) setRecord(found ?? null);
    }
    const subscriptions = [
      api.onBackendSelfCheckChanged(replace),
      api.onConnectionConfigChanged(read),
      api.onRootContextInvalidated(() => replace(null)),
    ];
    void read();
    return () => {
      reads.forget();
      for (const off of subscriptions) off();
    };
  }, []);

  return record;
}

/** The same, for whoever wants to know: a change of the login forgets the last check, and nothing else begins another. */
export function useRenewedSelfCheck(isLocal: boolean): BackendSelfCheck | null | undefined {
  const record = useBackendSelfCheck();
  const [gaveUp, setGaveUp] = useState(false);
  const isMissing = isLocal && (record === null || record?.state === 'unknown');

  useEffect(() => {
    if (!isMissing) return;
    let open = true;
    const end = () => open && setGaveUp(true);
    window.ostrelAPI.verifyInstall().then(end, end); // What it finds comes as a change of the record.
    return () => {
      open = false;
      setGaveUp(false);
    };
  }, [isMissing]);

  return isMissing && !gaveUp ? undefined : record;
}
