/*
 * Judges a chat's route by the cached catalog, without asking the service. An outage is looked for
 * first and refuses the chat; after that a withdrawn model can at most add a suggestion, and
 * whatever can't be established ends in a plain `ok`.
 */
import type { ChatReadiness } from '../../../shared/chat/readiness.ts';
import { managedRouteProof } from '../route-proof.ts';
import { readModelCatalog } from './cache.ts';
import { localCatalogContext } from './context.ts';
import { isSameManagedModel, type NamedModel, rowsAbout, single } from './rows.ts';
import { listLocalCatalogModels } from './view.ts';

/** What the cached catalog has to say about a route on the relay. Only an outage stops a chat. */
export function catalogReadiness(profile: string, route: NamedModel & { apiMode?: string }): ChatReadiness {
  const context = localCatalogContext(profile);
  const models = context && readModelCatalog(context);
  if (!context || !models) return { ok: true };
  const relay = context.managedBaseUrl;

  // A disabled row doesn't count even with an outage, so its model can still get as far as the
  // suggestion below.
  const outage = rowsAbout(route, models, relay).find((row) => row.health === 'outage' && !row.disabled);
  // The service watches its models through this one protocol.
  if (outage && (!route.apiMode || route.apiMode === 'chat_completions')) {
    return { ok: false, code: 'MODEL_OUTAGE', message: outage.healthMessage ?? '', fixLocation: 'models' };
  }

  const isWithdrawn = listLocalCatalogModels(profile).some(
    (row) => row.catalogAvailable === false && isSameManagedModel(row, route),
  );
  const next = isWithdrawn ? single(models.filter((row) => row.isDefault)) : undefined;
  // `rowsAbout` returns the very objects of `models`, so `includes` asks whether the default
  // itself has a managed slot and lies at the relay.
  if (!next || next.disabled || !rowsAbout(next, models, relay).includes(next)) return { ok: true };
  const proof = managedRouteProof(profile, next, relay);
  if (!proof) return { ok: true };
  return { ok: true, suggestedModel: { provider: next.provider, model: next.model, baseUrl: proof.endpoint } };
}
