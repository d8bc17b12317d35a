/*
 * Serves the page's channels for the model library, context windows and provider discovery.
 * Adding, updating and removing a model go through `announced`, which tells the page to reload its
 * list; the context account handlers get the same notifier. The group for engines elsewhere offers
 * discovery and catalogue refresh, but answers the channels that prepare windows or bind accounts
 * with neutral values.
 */
import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { SendEvent, Served } from '../../bridge/index.ts';
import type { BoxStatus } from '../../shared/boxes/status.ts';
import type { AllSavedModelFields } from '../../shared/models/saved-model.ts';
import { listLocalCatalogModels, refreshLocalModelCatalog } from '../cloud/index.ts';
import { boundEnvKey } from '../engine-files/index.ts';
import {
  addModel,
  prepareLibraryModelContextWindow,
  readableBoxModels,
  removeModel,
  updateModel,
} from '../model-library/index.ts';
import { profileOrActive as named } from '../profile-paths/index.ts';
import { createContextAccountHandlers } from './context-account-handlers.ts';
import { createModelDiscovery } from './discovery/discovery.ts';

/**
 * What the handlers need from outside. Without `boxStatus`, the box's models are read with an
 * undefined status. `captureContext` works in two steps: calling it notes the present state, and
 * the function it returns tells later whether that state still holds.
 */
interface LibraryHandlersDeps {
  send: SendEvent;
  /** Knows what the box calls itself and its models. */
  boxStatus?(): BoxStatus;
  /** Holds while the data root and the connection stay as they are now. */
  captureContext(): () => boolean;
}

/** Answers the page's channels for saved models, their context windows, and what providers offer. */
export function createLibraryHandlers({
  send,
  boxStatus,
  captureContext,
}: LibraryHandlersDeps): Served<typeof modelsChannels> {
  // Made once for this set of handlers, so that discovery and the window lookup work on the same
  // instance.
  const { discoverProviderModels, getModelContextWindow } = createModelDiscovery();
  // The outcome of sending is dropped: a page that can't be reached doesn't undo or fail the
  // change.
  const libraryChanged = () => void send('model-library-changed');
  // Passes a result through and announces it if it is truthy, so an update or removal that answers
  // null or false stays silent. It needs the finished value: a promise is truthy even when it
  // later resolves to false.
  function announced<Result>(result: Result): Result {
    if (result) libraryChanged();
    return result;
  }

  return {
    local: {
      'list-models': (profile) => [
        ...listLocalCatalogModels(named(profile))
          .filter((row) => row.catalogAvailable !== false)
          .map((row) => ({ ...row, keyVariable: boundEnvKey(row.provider, named(profile)) })),
        ...readableBoxModels(named(profile), boxStatus?.()),
      ],
      'add-model': (name, provider, model, baseUrl, contextLength, apiMode, profile, supportsVision) => {
        // `satisfies` lets the compiler object when a required field of a saved model is left out
        // here. The context length isn't among these fields and joins them in the next step.
        const fields = { name, provider, model, baseUrl, apiMode, supportsVision } satisfies AllSavedModelFields;
        return announced(addModel({ ...fields, contextLength }, named(profile)));
      },
      'update-model': (id, fields, contextLength, profile) =>
        announced(updateModel(id, { ...fields, contextLength }, named(profile))),
      'remove-model': (id, profile) => announced(removeModel(id, named(profile))),
      'prepare-model-context-window': (provider, model, baseUrl, profile, apiMode) =>
        prepareLibraryModelContextWindow({ provider, model, baseUrl, apiMode }, named(profile)),
      ...createContextAccountHandlers({ captureContext, libraryChanged }),
    },
    everywhere: {
      'refresh-model-catalog': (profile) => refreshLocalModelCatalog(profile),
      'discover-provider-models': (provider, baseUrl, apiKey, profile) =>
        discoverProviderModels(provider, baseUrl ?? '', apiKey ?? '', named(profile)),
      'get-model-context-window': (provider, model, baseUrl, profile) =>
        getModelContextWindow(provider, model, baseUrl ?? '', named(profile)),
      // An engine elsewhere keeps its own windows.
      'prepare-model-context-window': () => {},
      'get-model-context-account': () => null,
      'bind-model-context-account': () => false,
    },
  };
}
