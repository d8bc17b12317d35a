import { resolveGatewayProfile } from '../engine-files/index.ts';

export interface InjectedKeysParts {
  relayFlagIsOff: () => boolean;
  /** The relay key that a process started now would get. */
  relayAccountHandle: () => string;
}

/** Which relay key each profile's gateway was started with: null for one on a route of the user's own. */
export function createInjectedKeys({ relayFlagIsOff, relayAccountHandle }: InjectedKeysParts) {
  const byProfile = new Map<string, string | null>();

  /** A running process with this key has to be started anew to use the present one. */
  function relayInjectionNeedsRestart(injected: string | null | undefined): boolean {
    if (injected === null || injected === undefined) return false;
    return relayFlagIsOff() || injected !== relayAccountHandle();
  }

  return {
    relayInjectionNeedsRestart,
    recordGatewayRelayInjection: (profile: string | undefined, key: string | null) =>
      void byProfile.set(relayProfileKey(profile), key),
    clearGatewayRelayInjection: (profile?: string) => void byProfile.delete(relayProfileKey(profile)),
    hasGatewayRelayInjection: (profile?: string) => byProfile.has(relayProfileKey(profile)),
    gatewayRelayInjection: (profile?: string) => byProfile.get(relayProfileKey(profile)),
    gatewayNeedsRelayRestart: (profile?: string) => relayInjectionNeedsRestart(byProfile.get(relayProfileKey(profile))),
  };
}

/** The name under which a profile's credentials are recorded: without one, the active profile's. */
export const relayProfileKey = (profile?: string) => resolveGatewayProfile(profile);
