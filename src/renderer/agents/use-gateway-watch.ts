import { useEffect, useEffectEvent, useState } from 'react';
import type { ProfileSummary } from '../../shared/engine/profiles.ts';

const ATTEMPTS = 15;
const APART_MS = 700;

/** Which profile's gateway is starting, from a switch until its row says that it runs or the attempts are used up. */
export function useGatewayWatch(reload: () => Promise<readonly ProfileSummary[] | undefined>) {
  const [starting, setStarting] = useState<string>();
  /** A new record for each switch, so that a second one to the same profile begins anew. */
  const [watched, setWatched] = useState<{ profile: string }>();
  const read = useEffectEvent(reload);

  useEffect(() => {
    if (!watched) return;
    const { profile } = watched;
    let left = ATTEMPTS;
    let current = true;
    let timer = setTimeout(attempt, APART_MS);
    async function attempt() {
      left -= 1;
      const isRunning = (await read())?.some(({ id, gatewayRunning }) => id === profile && gatewayRunning);
      if (!current) return;
      if (isRunning || left === 0) setStarting((marked) => (marked === profile ? undefined : marked));
      else timer = setTimeout(attempt, APART_MS);
    }
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [watched]);

  return {
    starting,
    mark: setStarting,
    unmark: (profile: string) => setStarting((marked) => (marked === profile ? undefined : marked)),
    watch: (profile: string) => setWatched({ profile }),
  };
}
