import { isRemoteMode } from '../engine-state/index.ts';
import type { GatewayOwnershipProbe } from '../processes/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { answersHealth, isApiServerReady, localApiUrl } from './api-address.ts';
import { isOnlyListener, lookAtRecordedGateway } from './ownership/recorded-gateway.ts';
import { getExistingProfilePort } from './ports.ts';

const HEALTH_POLL_MS = 15_000;

/** Whether a chat may use the active profile's API, as last seen. */
export function createApiAvailability(probe: GatewayOwnershipProbe) {
  /** Unknown at first, and after a switch of the profile. */
  let apiServerAvailable: boolean | undefined;
  let timer: NodeJS.Timeout | undefined;
  let initialized = false;
  let quitting = false;

  /** An answer alone is not enough: whoever took the port would get the key and the prompt. Never rejects. */
  async function chatApiReadyProbe(profile?: string): Promise<boolean> {
    try {
      if (isRemoteMode()) return await isApiServerReady(profile);
      const key = profileOrActive(profile);
      const port = getExistingProfilePort(key);
      if (!(await answersHealth(localApiUrl(port)))) return false;
      const { state, entry } = await lookAtRecordedGateway(probe, key);
      return state === 'live' && !!entry.record && (await isOnlyListener(probe, port, entry.pid)) === true;
    } catch {
      return false; // a profile that never had a port has no gateway
    }
  }

  function setApiCacheFor(profile: string | undefined, available: boolean): void {
    if (profileOrActive(profile) === profileOrActive()) apiServerAvailable = available;
  }

  /** Asks until the API answers. */
  function startHealthPolling(): void {
    if (timer || quitting) return;
    timer = setInterval(async () => {
      const profile = profileOrActive();
      setApiCacheFor(profile, await chatApiReadyProbe(profile));
      if (apiServerAvailable) pause();
    }, HEALTH_POLL_MS).unref();
  }

  function pause(): void {
    clearInterval(timer);
    timer = undefined;
  }

  return {
    chatApiReadyProbe,
    setApiCacheFor,
    startHealthPolling,
    invalidateApiCacheFor: (profile: string) => setApiCacheFor(profile, false),
    notifyProfileSwitched(): void {
      apiServerAvailable = undefined;
    },
    ensureInitialized(): void {
      if (!initialized) startHealthPolling();
      initialized = true;
    },
    /** For the end of the application: a gateway that exits meanwhile doesn't start the poll again. */
    stopHealthPolling(): void {
      quitting = true;
      pause();
    },
  };
}
