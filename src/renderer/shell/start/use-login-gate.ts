import { useEffect, useState } from 'react';
import { subscribeLoginGateRefresh } from '../../account/index.ts';
import { createLatest } from '../../latest.ts';
import { all, onWindowEvent } from '../../window-events.ts';

/** Whether the sign-in gate covers the main screen; `applies` while that of the online edition is shown. */
export function useLoginGate(applies: boolean) {
  const [shown, setShown] = useState(false);

  useEffect(() => {
    if (!applies) return;
    const latest = createLatest();
    async function read() {
      const isNewest = latest.begin();
      const show = await window.ostrelAPI
        .loginGateStatus()
        .then((decision) => decision.show)
        .catch(() => true); // in doubt the door stays shut
      if (isNewest()) setShown(show);
    }
    function open() {
      latest.forget();
      setShown(true);
    }
    void read();
    const off = all(subscribeLoginGateRefresh(window.ostrelAPI, read), onWindowEvent('login-gate:open', open));
    return () => {
      latest.forget();
      off();
      setShown(false);
    };
  }, [applies]);

  return { shown: applies && shown, close: () => setShown(false) };
}
