/*
 * Serves the model channels for an engine reached over HTTP. A call resolves its target from the
 * profile, passes through the check for the legacy transport where the library is needed, and is
 * then carried out by the library or route functions. Changes to the library that succeed are
 * announced to the application. The default model has its own reader and writer, which the shared
 * default-model handlers drive.
 */
import type { modelsChannels } from '../../../../bridge/channels/models.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import type { AllSavedModelFields } from '../../../../shared/models/saved-model.ts';
import { getModelConfig } from '../../../engine-files/index.ts';
import { modelVisionCapabilityFromRecords } from '../../../models/index.ts';
import { RemoteError } from '../../failure.ts';
import {
  createDefaultModelHandlers,
  type FarDefaultModel,
  type ModelChangeDeps,
  requestedManagedCredentialSlot,
} from '../../model-change.ts';
import { type HttpTarget, httpTarget, withRemoteDashboard } from '../target.ts';
import {
  remoteAddModel,
  remoteListModels,
  remoteRemoveModel,
  remoteUpdateModel,
  remoteVisionModelLibrary,
} from './library.ts';
import { remoteGetModelConfig, remoteSetModelConfig } from './route.ts';

export const httpDefaultModel: FarDefaultModel = {
  read(profile) {
    const target = httpTarget(profile);
    // Under `auto` an error such as a 500 leads to the second function, but a refused key or a
    // lost line is thrown on.
    return withRemoteDashboard(
      target,
      () => remoteGetModelConfig(target),
      () => getModelConfig(profile),
    );
  },
  // One road only: a write that may have arrived isn't repeated on another.
  async write(route, profile) {
    const target = httpTarget(profile);
    // This computer's file would take it, and the engine never hear of it.
    if (target.remoteChatTransport === 'legacy')
      throw new RemoteError('model-writes-need-dashboard', undefined, 'defaultNeedsDashboard');
    // A slot makes the setter demand proof of the engine's capabilities before it writes; without
    // one that check is skipped.
    return remoteSetModelConfig(target, route, requestedManagedCredentialSlot(route, profile));
  },
};

/**
 * `use` only picks the error code: 'writes' gives `model-writes-need-dashboard`. The callers are
 * async, so this throw reaches them as a rejection.
 */
function library(profile: string | undefined, use: 'reads' | 'writes'): HttpTarget {
  const target = httpTarget(profile);
  if (target.remoteChatTransport === 'legacy') throw new RemoteError(`model-${use}-need-dashboard`);
  return target;
}

/** The models of an engine behind an address: its own, not those that are saved on this machine. */
export function createModelHandlers(deps: ModelChangeDeps) {
  function announced<Result>(result: Result): Result {
    // False, as after removing a row that isn't there, means that nothing changed, so nothing is
    // sent.
    if (result) deps.send('model-library-changed');
    return result;
  }

  return {
    ...createDefaultModelHandlers(httpDefaultModel, deps),
    'list-models': async (profile) => remoteListModels(library(profile, 'reads')),
    // The context length is accepted for the channel's sake but not passed on.
    async 'add-model'(name, provider, model, baseUrl, _contextLength, apiMode, profile, supportsVision) {
      const fields = { name, provider, model, baseUrl, apiMode, supportsVision } satisfies AllSavedModelFields;
      return announced(await remoteAddModel(library(profile, 'writes'), fields));
    },
    'update-model': async (id, changes, _contextLength, profile) =>
      announced(await remoteUpdateModel(library(profile, 'writes'), id, changes)),
    'remove-model': async (id, profile) => announced(await remoteRemoveModel(library(profile, 'writes'), id)),
    // Null stands for unknown; a known false is kept, since `??` replaces only null and undefined.
    async 'get-model-vision-capability'(provider, model, baseUrl, profile, apiMode) {
      const rows = await remoteVisionModelLibrary(httpTarget(profile));
      return modelVisionCapabilityFromRecords(rows, { provider, model, baseUrl, apiMode }) ?? null;
    },
  } satisfies Handlers<typeof modelsChannels>;
}
