/*
 * Decides whether a dashboard proof confirms the target, and if not, gives the code and the stage
 * to report. A proof that isn't ready is sorted out first, then one whose process has lost its
 * identity, and only then are the routes compared in their normalized form.
 */
import { managedProviderSlot } from '../../../shared/models/managed-route.ts';
import type { ModelChangeStage } from '../../../shared/models/model-change.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import type { DashboardRouteProof } from '../proof/result.ts';
import { normalizedRuntimeConfig } from './runtime-config.ts';

/** Whether the engine's name for a provider is one that this installation gave to the route. */
export type OwnedAliasTest = (expected: ModelConfig, liveProvider: string) => boolean;

/** Why what the engine reported doesn't prove the target; nothing when it does. */
export function runtimeRouteEvidenceFailure(
  evidence: DashboardRouteProof,
  target: ModelConfig,
  isOwnedAlias: OwnedAliasTest = () => false,
): { code: string; stage: ModelChangeStage } | undefined {
  const { dashboardReady, modelOptions, failure, runtimeIdentityStillCurrent } = evidence;
  if (!dashboardReady || !modelOptions) {
    return failure
      ? { code: failure.code, stage: `dashboard-${failure.stage}` }
      : { code: 'dashboard-route-unconfirmed', stage: 'dashboard-ready' };
  }
  // Proofs of routes that aren't managed lack this function; the `undefined` they give here is no
  // objection.
  if (runtimeIdentityStillCurrent?.() === false) {
    return { code: 'dashboard-managed-owner-mismatch', stage: 'dashboard-session-info' };
  }
  // The route given to the probe goes first, since its address may have come from the environment
  // and not from the target.
  const asked = evidence.runtimeRoute ?? target;
  const [live, expected] = [normalizedRuntimeConfig(modelOptions), normalizedRuntimeConfig(asked)];
  // With no mode asked for, a non-empty live mode will do; an empty one fails. The alias test gets
  // the engine's provider name as reported, before normalization.
  const agrees =
    (sameProvider(expected.provider, live.provider) || isOwnedAlias(asked, modelOptions.provider)) &&
    live.model === expected.model &&
    // Some providers' addresses are known to the engine alone.
    (!expected.baseUrl || live.baseUrl === expected.baseUrl) &&
    (expected.apiMode === undefined ? Boolean(live.apiMode) : live.apiMode === expected.apiMode);
  return agrees ? undefined : { code: 'dashboard-route-mismatch', stage: 'dashboard-route-mismatch' };
}

/**
 * `custom` matches `custom:b` in either order, but `custom:a` doesn't match `custom:b`. The check
 * for `undefined` keeps two providers without a slot from passing as the same.
 */
function sameProvider(one: string, other: string): boolean {
  const slot = managedProviderSlot(one);
  const isNamedCustom = (bare: string, named: string) => bare === 'custom' && named.startsWith('custom:');
  return (
    one === other ||
    (slot !== undefined && slot === managedProviderSlot(other)) ||
    isNamedCustom(one, other) ||
    isNamedCustom(other, one)
  );
}
