import { setTimeout as wait } from 'node:timers/promises';
import type { SendEvent } from '../../bridge/index.ts';
import { settingsNow } from '../cloud/index.ts';
import type { EngineRenewal } from '../engine-renewal/index.ts';
import { enginePlace, isBackendUpdateInFlight } from '../engine-state/index.ts';
import { followProxy } from '../network/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';

const PROXY_LOOK_MS = 60_000;

type Look = Parameters<EngineRenewal['followSettings']>[0];

/** Puts in force what others have changed: the desktop's proxy, a key that was written into `.env`, an open vault. */
export function createSettingsFollowing(renewal: EngineRenewal, send: SendEvent) {
  let seen: string | undefined;
  let isWatching = false;

  /** Never rejects. */
  async function follow(look?: Look): Promise<void> {
    try {
      await followProxy();
      if (enginePlace() !== 'local' || isBackendUpdateInFlight()) return;
      const now = JSON.stringify(settingsNow(getActiveProfileNameSync()));
      await renewal.followSettings(look);
      if (now !== seen || look?.asked) send('chat-readiness-invalidated'); // a key may have been missing
      seen = now;
    } catch (error) {
      console.warn('[engine] changed settings were not followed:', (error as Error).message);
    }
  }

  return {
    /** The user has come back to the window, perhaps from changing something. */
    windowFocused: () => void (isWatching && follow()),
    /** The user asks whether a profile's settings are right by now. */
    checkedAgain: (profile: string) => follow({ asked: profile }),
    /** From now on, and first for the gateways that an earlier run has left. */
    async watch(): Promise<never> {
      isWatching = true;
      await follow();
      for (;;) {
        await wait(PROXY_LOOK_MS, undefined, { ref: false });
        await follow({ only: 'proxy' });
      }
    },
  };
}
