import { setTimeout as sleep } from 'node:timers/promises';
import type { CleanFlags } from '../../shared/account.ts';

/** How long a sign-in waits for the relay's token. */
const TOKEN_PATIENCE_MS = 3000;

export interface LoginRenewalParts {
  /** The relay's token, on the disk and in memory. */
  forgetTokens(): void;
  heldToken(): string | null;
  /** True when the profile, by default the active one, has the relay's token afterwards. Never rejects. */
  provision(profile?: string): Promise<boolean>;
  /** Whether the last of these had no answer. */
  isServiceSilent(): boolean;
  /** Those that are known to hold other credentials than they would get now. */
  staleDashboards(): string[];
  staleGateways(): Promise<string[]>;
  /** The active one first. */
  agentsOnRelay(): string[];
  stopDashboards(profiles: string[]): Promise<{ clean: boolean }>;
  /** With the profile's private server. The gateway comes back without the login. */
  stopGateway(profile: string): Promise<boolean>;
  renewServersWhenIdle(profile: string): unknown;
  renewGatewayWhenIdle(profile: string): unknown;
  /** For the active profile. */
  managedRelayActive(): boolean;
  setManagedLoginRequired(required: boolean): void;
}

/** What a sign-in, a sign-out and a new token of the relay's mean for the processes of a root that stays open. */
export function createLoginRenewal(parts: LoginRenewalParts) {
  /** For the active profile; where that needs no token, for another that does. */
  async function provisionForAll(): Promise<boolean> {
    if (await parts.provision()) return true;
    const [other] = parts.managedRelayActive() ? [] : parts.agentsOnRelay();
    return other !== undefined && parts.provision(other);
  }

  /** Nobody's answer is cut off for a newer token. Never rejects. */
  async function handTokenOn(): Promise<void> {
    try {
      for (const profile of parts.staleDashboards()) void parts.renewServersWhenIdle(profile);
      for (const profile of await parts.staleGateways()) void parts.renewGatewayWhenIdle(profile);
    } catch (error) {
      console.error('[relay] a process was left without the token:', (error as Error).message);
    }
  }

  return {
    handTokenOn,
    /** A token that comes later than the form waits is there for the next engine start, and for the gateways. */
    async reprovisionAfterLogin(): Promise<boolean> {
      parts.forgetTokens();
      const provisioned = provisionForAll();
      const handedOn = provisioned.then(handTokenOn);
      handedOn.catch((error) => console.error('[relay] no token after the sign-in:', error.message));
      const hasToken = await Promise.race([provisioned, sleep(TOKEN_PATIENCE_MS, undefined, { ref: false })]);
      parts.setManagedLoginRequired(false);
      return hasToken === true;
    },
    /** Also after an installation. Gateways of the last run may hold a token that was since replaced. */
    async provisionAtStart(): Promise<void> {
      await provisionForAll();
      // A laptop is often opened before its network is there: nobody loses a token that works.
      if (!parts.isServiceSilent()) await handTokenOn();
    },
    /** After a failure. Whoever has a token goes on with it until there is another one. */
    async provisionAgain(): Promise<boolean> {
      const hasToken = await provisionForAll();
      if (hasToken) await handTokenOn();
      return hasToken;
    },
    /** For a profile whose model or key has put it on the relay. */
    async provisionAfterChange(profile: string): Promise<void> {
      const before = parts.heldToken();
      await parts.provision(profile);
      if (parts.heldToken() !== before) await handTokenOn();
    },
    /** Whoever signs out wants no process to go on with their credentials: this doesn't wait. */
    async revertAfterLogout(): Promise<CleanFlags> {
      parts.forgetTokens();
      const dashboards = parts.staleDashboards();
      const workersClean = dashboards.length === 0 || (await parts.stopDashboards(dashboards)).clean;
      const gateways = await parts.staleGateways();
      const stopped = await Promise.all(gateways.map((profile) => parts.stopGateway(profile).catch(() => false)));
      const gatewaysClean = stopped.every(Boolean);
      parts.setManagedLoginRequired(parts.managedRelayActive());
      return { workersClean, gatewaysClean };
    },
  };
}
