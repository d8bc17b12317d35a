import type { CleanFlags } from '../../shared/account.ts';

export interface LoginRenewalParts {
  /** The relay's token, on the disk and in memory. */
  forgetTokens(): void;
  /** True when the active profile has the relay's token afterwards. Never rejects. */
  provision(): Promise<boolean>;
  /** Those that hold other credentials than they would get now. */
  staleDashboards(): string[];
  staleGateways(): Promise<string[]>;
  stopDashboards(profiles: string[]): Promise<{ clean: boolean }>;
  stopGateway(profile: string): Promise<boolean>;
  /** Stops a gateway that doesn't come back. */
  restartGateway(profile: string): Promise<boolean>;
  hasRestartableModelSelection(profile: string): boolean;
  /** Profiles whose gateway comes back with their next choice of a model. */
  gatewaysAwaitingRestart: Set<string>;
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

  /** Dashboards come back when a chat needs them; gateways at once, with the placeholder for a key. */
  async function withdrawCredentials(): Promise<CleanFlags> {
    parts.forgetTokens();
    return replaceStaleProcesses();
  }

  async function replaceStaleProcesses(): Promise<CleanFlags> {
    const dashboards = parts.staleDashboards();
    const workersClean = dashboards.length === 0 || (await parts.stopDashboards(dashboards)).clean;
    return { workersClean, gatewaysClean: await restartGatewayProfiles(await parts.staleGateways()) };
  }

  return {
    async reprovisionAfterLogin(): Promise<CleanFlags & { switched: boolean }> {
      parts.forgetTokens();
      const hasToken = await parts.provision();
      const clean = await replaceStaleProcesses();
      const isClean = clean.workersClean && clean.gatewaysClean;
      parts.setManagedLoginRequired(!isClean);
      return { switched: hasToken && isClean, ...clean };
    },
    /** Gateways of the last run may hold a token that has since been replaced or withdrawn. */
    async provisionAtStart(): Promise<void> {
      await parts.provision();
      await replaceStaleProcesses();
    },
    async revertAfterLogout(): Promise<CleanFlags> {
      const clean = await withdrawCredentials();
      parts.setManagedLoginRequired(parts.managedRelayActive());
      return clean;
    },
  };
}
