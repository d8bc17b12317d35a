import type { modelsChannels } from '../../../../bridge/channels/models.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { normalizeOptionalModelApiMode } from '../../../../shared/models/model-route.ts';
import {
  type AllSavedModelFields,
  type SavedModel,
  type SavedModelFields,
  UNSAVED_DEFAULT_ID,
} from '../../../../shared/models/saved-model.ts';
import { dedupeSavedModels } from '../../../model-library/index.ts';
import { modelVisionCapabilityFromRecords } from '../../../models/index.ts';
import { normalizeRemoteSavedModel } from '../../http/models/rows.ts';
import { createDefaultModelHandlers, type ModelChangeDeps } from '../../model-change.ts';
import { isSameDefault, routeOf, sshDefaultModel } from './default-model.ts';
import { type FarProfile, farProfile } from './far-profile.ts';
import { parseSshSavedModels, withChangedModel, withoutModel, withSavedModel } from './library-text.ts';

const LIBRARY = 'models.json';

const savedModels = async (far: FarProfile) => dedupeSavedModels(parseSshSavedModels(await far.read(LIBRARY)));

/** The default is always among them, so that a picker can come back to it. */
async function listModels(far: FarProfile): Promise<SavedModel[]> {
  const [rows, route] = await Promise.all([savedModels(far), far.config().then(routeOf)]);
  const isDefault = (row: SavedModel) =>
    isSameDefault(row, route) && (row.apiMode === undefined || row.apiMode === (route.apiMode ?? ''));
  const unsaved = !rows.some(isDefault) && normalizeRemoteSavedModel({ ...route, id: UNSAVED_DEFAULT_ID }, 0);
  return unsaved ? [unsaved, ...rows] : rows;
}

async function addModel(far: FarProfile, asked: SavedModelFields): Promise<SavedModel> {
  let { row } = withSavedModel(undefined, asked);
  await far.change(LIBRARY, (text) => {
    const added = withSavedModel(text, asked);
    row = added.row;
    return added.text;
  });
  return row;
}

async function updateModel(far: FarProfile, id: string, changes: SavedModelFields): Promise<boolean> {
  if (id === UNSAVED_DEFAULT_ID) {
    const route = routeOf(await far.config());
    return Boolean(
      await addModel(far, { ...route, apiMode: normalizeOptionalModelApiMode(route.apiMode), ...changes }),
    );
  }
  let isThere = false;
  await far.change(LIBRARY, (text) => {
    const edited = withChangedModel(text, id, changes);
    isThere = edited !== undefined;
    return edited;
  });
  return isThere;
}

/** The models of a profile on the host, from the files that its own server answers from. */
export function createSshModelHandlers(deps: ModelChangeDeps) {
  function announced<Result>(result: Result): Result {
    if (result) deps.send('model-library-changed');
    return result;
  }

  return {
    ...createDefaultModelHandlers(sshDefaultModel, deps),
    'list-models': async (profile) => listModels(await farProfile(profile)),
    async 'add-model'(name, provider, model, baseUrl, _contextLength, apiMode, profile, supportsVision) {
      const fields = { name, provider, model, baseUrl, apiMode, supportsVision } satisfies AllSavedModelFields;
      return announced(await addModel(await farProfile(profile), fields));
    },
    'update-model': async (id, changes, _contextLength, profile) =>
      announced(await updateModel(await farProfile(profile), id, changes)),
    'remove-model': async (id, profile) =>
      announced(await (await farProfile(profile)).change(LIBRARY, (text) => withoutModel(text, id))),
    async 'get-model-vision-capability'(provider, model, baseUrl, profile, apiMode) {
      const rows = await savedModels(await farProfile(profile));
      return modelVisionCapabilityFromRecords(rows, { provider, model, baseUrl, apiMode }) ?? null;
    },
  } satisfies Handlers<typeof modelsChannels>;
}
