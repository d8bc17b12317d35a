import { useState } from 'react';
import type { BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import { usePolling } from '../../use-polling.ts';

const POLL_MS = 500;

export type Box = ReturnType<typeof useBox> & { status: BoxStatus };

export interface TabProps {
  box: Box;
  snapshot: BoxSnapshot;
}

/** The controller's status, followed while the pane is there, and the requests that change it. */
export function useBox(profile: string) {
  const [status, setStatus] = useState<BoxStatus>();
  /** The action whose request is under way. */
  const [busy, setBusy] = useState<string>();
  /** A request failed; it stands until the next one. */
  const [error, setError] = useState(false);
  const [readFailed, setReadFailed] = useState(false);
  /** The controller doesn't keep a refused address, so the next reading would take the words away. */
  const [addressRefused, setAddressRefused] = useState(false);

  usePolling(async () => {
    // The pane says that it has no news, and asks again.
    const next = await window.ostrelAPI.getIntranetStatus(status ? undefined : profile, profile).catch(() => undefined);
    setReadFailed(!next);
    if (next) setStatus((held) => (JSON.stringify(held) === JSON.stringify(next) ? held : next));
  }, POLL_MS);

  async function request(name: string, ask: () => Promise<BoxStatus | undefined>): Promise<void> {
    setBusy(name);
    setError(false);
    setAddressRefused(false);
    try {
      const reply = await ask();
      if (reply?.code === 'invalid-address') setAddressRefused(true);
      else if (reply) setStatus(reply);
    } catch {
      setError(true); // The status line has the words.
    } finally {
      setBusy(undefined);
    }
  }

  const sameProfile = status?.profile === profile;
  const working = busy !== undefined || status?.phase === 'syncing' || status?.progress !== undefined;
  const locked = working || !sameProfile;
  return {
    status,
    profile,
    error,
    readFailed,
    addressRefused,
    sameProfile,
    working,
    locked,
    /** For the button of a request: the pressed one turns and keeps the focus, the others wait. */
    action: (name: string, ask: () => Promise<BoxStatus | undefined>) => ({
      busy: busy === name,
      disabled: locked && busy !== name,
      onClick: () => request(name, ask),
    }),
    fail: () => setError(true),
  };
}
