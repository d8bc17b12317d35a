import { useEffect, useState } from 'react';
import { askTogether } from '../../ask-together.ts';
import { all, onWindowEvent } from '../../window-events.ts';

/** Whether the running engine bills through the managed relay. False when unsure, so that no wrong advice is given. */
export const readManagedRelayFlag = askTogether(async () => {
  try {
    return (await window.ostrelAPI.relayBillingActive()) === true;
  } catch {
    return false; // Not served on this connection.
  }
});

/** The flag for those who word a failure. It never redraws anything. */
export function useManagedRelayFlag(): { readonly current: boolean; refresh(): Promise<void> } {
  const [flag] = useState(createFlag);
  useEffect(() => {
    flag.live = true;
    void flag.refresh();
    const off = all(
      onWindowEvent('focus', flag.refresh),
      window.ostrelAPI.onRelayManagedLoginRequiredChanged(flag.refresh),
    );
    return () => {
      flag.live = false;
      off();
    };
  }, [flag]);
  return flag;
}

function createFlag() {
  const flag = {
    current: false,
    live: false,
    async refresh() {
      const active = await readManagedRelayFlag();
      if (flag.live) flag.current = active;
    },
  };
  return flag;
}
