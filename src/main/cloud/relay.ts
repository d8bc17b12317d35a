import { join } from 'node:path';
import { currentRootOwner } from '../accounts/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { type RelayEnv, rawRelayEnv } from './endpoints.ts';
import { createGivenRelayTokens } from './given-relay-tokens.ts';
import { createRelayFlag } from './relay-flag.ts';
import { createRelayToken } from './relay-token.ts';

/** What this process knows of the managed relay. */
export const { relayFlagIsOff, refreshRelayFlag } = createRelayFlag(() =>
  join(enginePaths.OSTREL_HOME, 'relay-flag.json'),
);

export const { relayTokenAllowedInCurrentRoot, setRelayToken, getRelayToken, forgetRelayToken, relayTokenToGive } =
  createRelayToken(currentRootOwner);

export const {
  givenRelayTokenIsStale,
  recordGivenRelayToken,
  forgetGivenRelayToken,
  knowsGivenRelayToken,
  givenRelayTokenOf,
  gatewayNeedsRelayRestart,
} = createGivenRelayTokens({ relayFlagIsOff, relayTokenToGive });

/** The relay's addresses while it is switched on. */
export function relayEnv(profile?: string): RelayEnv | null {
  return relayFlagIsOff() ? null : rawRelayEnv(profile);
}

/** Asks whether the maker has switched on the relay again; false while it isn't off. */
export async function isRelayBack(): Promise<boolean> {
  const identityUrl = relayFlagIsOff() && rawRelayEnv()?.identityUrl;
  return identityUrl ? (await refreshRelayFlag(identityUrl)) === 'on' : false;
}
