/*
 * Carries out a route's plan against the engine and reports the outcome as a value. A commit
 * applies the route, adds it to the library if the plan says so, and reads the configuration back
 * before it reports success. The receipt lives between calls of the same commit function, so a
 * second attempt can go on after the switch.
 */
import {
  type ModelConfig,
  modelRouteIdentityMatches,
  normalizeOptionalModelApiMode,
} from '../../../shared/models/model-route.ts';
import type { RoutePlan } from './plan.ts';

export type CommitFailure = 'saveFailed' | 'librarySaveFailed' | 'defaultUnconfirmed' | 'selectionChanged';
type CommitOutcome = { ok: true; route: ModelConfig } | { ok: false; code: CommitFailure; cause?: unknown };

/**
 * Whether an API mode is set at all counts too: a route that gained or lost one is a different
 * route here.
 */
const agree = (one: ModelConfig, other: ModelConfig) =>
  modelRouteIdentityMatches(one, other) && (one.apiMode === undefined) === (other.apiMode === undefined);

/** Puts a route in force: bind, switch, save it among the models, read it back. Never rejects. */
export function createRouteCommit(profile: string) {
  /** What was applied for which request, while a later step is still open: the next attempt must not switch again. */
  let receipt: { request: string; route: ModelConfig } | undefined;

  async function apply({ route, binding }: RoutePlan): Promise<ModelConfig> {
    const api = window.ostrelAPI;
    const bound = binding && (await api.bindPersonalProvider(binding, profile));
    const { provider, model, baseUrl } = bound && binding ? { ...binding, provider: bound } : route;
    const { ok, code, authoritativeConfig } = await api.setModelConfigDetailed(provider, model, baseUrl, profile);
    // The code travels as the error's message, by which the catch in `commit` recognises
    // "given-way".
    if (!ok || !authoritativeConfig) throw new Error(code);
    return authoritativeConfig;
  }

  function changedElsewhere(): CommitOutcome {
    receipt = undefined;
    return { ok: false, code: 'selectionChanged' };
  }

  return async function commit(plan: RoutePlan): Promise<CommitOutcome> {
    const api = window.ostrelAPI;
    const request = JSON.stringify([plan.route.provider, plan.route.model, plan.binding ?? plan.route.baseUrl]);
    try {
      // The same request again means that the switch was done and a later step failed. It goes on
      // from there, provided that the engine still has that route in force.
      if (receipt?.request !== request) {
        // Cleared before `apply`, as the catch reads the receipt: if a new request fails to
        // switch, an older receipt would make that look like a failure of the library.
        receipt = undefined;
        receipt = { request, route: await apply(plan) };
      } else if (!agree(receipt.route, await api.getModelConfig(profile))) return changedElsewhere();

      const { provider, model, baseUrl, apiMode } = receipt.route;
      const mode = normalizeOptionalModelApiMode(apiMode);
      // "maker/large" is listed as "large". An id that ends in a slash would leave an empty name,
      // so the whole id is used.
      const name = model.split('/').at(-1) || model;
      if (plan.addsRow) await api.addModel(name, provider, model, baseUrl, undefined, mode, profile);

      const route = await api.getModelConfig(profile).catch(() => undefined); // Has words of its own.
      if (!route) return { ok: false, code: 'defaultUnconfirmed' };
      if (!agree(receipt.route, route)) return changedElsewhere();
      receipt = undefined;
      return { ok: true, route };
    } catch (error) {
      console.warn('[providers] the route was not saved', error);
      if ((error as Error).message === 'given-way') return changedElsewhere();
      // A receipt at this point proves that the switch went through, so what failed came after it.
      return { ok: false, code: receipt ? 'librarySaveFailed' : 'saveFailed', cause: error };
    }
  };
}
