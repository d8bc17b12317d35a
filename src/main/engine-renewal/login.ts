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
  /** Those that hold other credentials than they would get now. */
  staleDashboards(): string[];
  staleGateways(): Promise<string[]>;
  /** The profiles on the relay whose gateways run. */
  gatewaysOnRelay(): Promise<string[]>;
  stopDashboards(profiles: string[]): Promise<{ clean: boolean }>;
  stopGateway(profile: string): Promise<boolean>;
  /** Stops a gateway that doesn't come back. */
  restartGateway(profile: string): Promise<boolean>;
  hasRestartableModelSelection(profile: string): boolean;
  /** Profiles whose gateway comes back with their next choice of a model. */
  gatewaysAwaitingRestart: Set<string>;
  /** For the active profile. */
  managedRelayActive(): boolean;
  setManagedLoginRequired(required: boolean): void;
}

/** After a sign-in or a sign-out in a root that stays open, no process goes on with the credentials of before. */
export function createLoginRenewal(parts: LoginRenewalParts) {
  /** None comes back unless all have ended. */
  async function restartGatewayProfiles(profiles: string[]): Promise<boolean> {
    const stop = (profile: string) =>
      parts.stopGateway(profile).catch((error) => {
        console.error(`[relay] gateway stop verification failed for ${profile}:`, (error as Error).message);
        return false;
      });
    if ((await Promise.all(profiles.map(stop))).includes(false)) return false;
    return !(await Promise.all(profiles.map(bringBack))).includes(false);
  }

  async function bringBack(profile: string): Promise<boolean> {
    if (!parts.hasRestartableModelSelection(profile)) {
      parts.gatewaysAwaitingRestart.add(profile);
      return false;
    }
    const restarted = await parts.restartGateway(profile);
    if (restarted) parts.gatewaysAwaitingRestart.delete(profile);
    return restarted;
  }

  let replacing: Promise<unknown> = Promise.resolve();

  /** One look at a time: whoever comes second finds nothing left to restart. */
  function replaceStaleGateways(among?: string[]): Promise<boolean> {
    const replaced = replacing.then(async () =>
      restartGatewayProfiles((await parts.staleGateways()).filter((profile) => among?.includes(profile) ?? true)),
    );
    replacing = replaced.catch(() => {}); // its caller hears of it
    return replaced;
  }

  /** For the active profile; where that needs no token, for another whose gateway does. */
  async function provisionForAll(): Promise<boolean> {
    if (await parts.provision()) return true;
    const [other] = parts.managedRelayActive() ? [] : await parts.gatewaysOnRelay();
    return other !== undefined && parts.provision(other);
  }

  /** Dashboards come back when a chat needs them; gateways at once, with the placeholder for a key. */
  async function withdrawCredentials(): Promise<CleanFlags> {
    parts.forgetTokens();
    return replaceStaleProcesses();
  }

  async function replaceStaleProcesses(): Promise<CleanFlags> {
    const dashboards = parts.staleDashboards();
    const workersClean = dashboards.length === 0 || (await parts.stopDashboards(dashboards)).clean;
    return { workersClean, gatewaysClean: await replaceStaleGateways() };
  }

  /** Where a worker may live on with the old token, the account's credential is withdrawn from all. True when clean. */
  async function reconcile(): Promise<boolean> {
    const { workersClean, gatewaysClean } = await replaceStaleProcesses();
    if (!workersClean) {
      parts.forgetTokens();
      parts.setManagedLoginRequired(true);
      await replaceStaleGateways();
    }
    return workersClean && gatewaysClean;
  }

  /** For a token that came late: gateways that were started without it are started anew. Never rejects. */
  async function handTokenToGateways(): Promise<void> {
    try {
      await replaceStaleGateways(await parts.gatewaysOnRelay());
    } catch (error) {
      console.error('[relay] gateways were left without the token:', (error as Error).message);
    }
  }

  return {
    /** A token that comes later than the form waits is there for the next engine start, and for the gateways. */
    async reprovisionAfterLogin(): Promise<CleanFlags & { switched: boolean }> {
      parts.forgetTokens();
      const provisioned = provisionForAll();
      const hasToken = await Promise.race([provisioned, sleep(TOKEN_PATIENCE_MS, undefined, { ref: false })]);
      if (hasToken === undefined) {
        provisioned
          .then((arrived) => (arrived ? handTokenToGateways() : undefined))
          .catch((error) => console.error('[relay] no token after the sign-in:', error.message));
      }
      const clean = await replaceStaleProcesses();
      const isClean = clean.workersClean && clean.gatewaysClean;
      parts.setManagedLoginRequired(!isClean);
      return { switched: hasToken === true && isClean, ...clean };
    },
    /** Also after an installation. Gateways of the last run may hold a token that was since replaced or withdrawn. */
    async provisionAtStart(): Promise<boolean> {
      await provisionForAll();
      return reconcile();
    },
    /** For a profile whose model or key has put it on the relay. The same token is no reason to end anybody's chat. */
    async provisionAfterChange(profile: string): Promise<boolean> {
      const before = parts.heldToken();
      await parts.provision(profile);
      return parts.heldToken() === before || reconcile();
    },
    handTokenToGateways,
    async revertAfterLogout(): Promise<CleanFlags> {
      const clean = await withdrawCredentials();
      parts.setManagedLoginRequired(parts.managedRelayActive());
      return clean;
    },
  };
}
