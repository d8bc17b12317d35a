import { profileOrActive } from '../profile-paths/index.ts';

interface GivenRelayTokensParts {
  relayFlagIsOff: () => boolean;
  /** The relay token that a process started now would get. */
  relayTokenToGive: () => string;
}

/** Which relay token each profile's gateway was started with: null for one on a route of the user's own. */
export function createGivenRelayTokens({ relayFlagIsOff, relayTokenToGive }: GivenRelayTokensParts) {
  const byProfile = new Map<string, string | null>();

  /** A running process with this token has to be started anew to use the present one. */
  function givenRelayTokenIsStale(given: string | null | undefined): boolean {
    if (given === null || given === undefined) return false;
    return relayFlagIsOff() || given !== relayTokenToGive();
  }

  return {
    givenRelayTokenIsStale,
    recordGivenRelayToken: (profile: string | undefined, token: string | null) =>
      void byProfile.set(relayProfileKey(profile), token),
    forgetGivenRelayToken: (profile?: string) => void byProfile.delete(relayProfileKey(profile)),
    knowsGivenRelayToken: (profile?: string) => byProfile.has(relayProfileKey(profile)),
    givenRelayTokenOf: (profile?: string) => byProfile.get(relayProfileKey(profile)),
    gatewayNeedsRelayRestart: (profile?: string) => givenRelayTokenIsStale(byProfile.get(relayProfileKey(profile))),
  };
}

/** The name under which a profile's credentials are recorded: without one, the active profile's. */
export const relayProfileKey = (profile?: string) => profileOrActive(profile);
