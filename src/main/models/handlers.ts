/*
 * Connects the page's channels to the functions for model routes, session overrides and credential
 * pools. The handlers are thin: they settle the profile with profileOrActive, pass the call on and
 * shape the answer. Two channels stand in both groups, and their `local` version does more: it
 * corrects a session's address, or looks for an old conversation's route where the other answers
 * null. Both changes to the credential pool report through readinessChanged once they are done.
 */
import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Served } from '../../bridge/index.ts';
import type { BoxStatus } from '../../shared/boxes/status.ts';
import { listLocalCatalogModels } from '../cloud/index.ts';
import {
  addCredentialPoolEntry,
  addressInProfile,
  boundEnvKey,
  getCredentialPool,
  getModelConfig,
  loadCommandSecrets,
  setCredentialPool,
} from '../engine-files/index.ts';
import { isBoxModelRoute } from '../model-library/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { settledChatReadiness } from './chat-readiness.ts';
import { resolveLocalSessionRouteMigration } from './route-migration.ts';
import { getSessionModelOverride, setSessionModelOverride } from './session-override.ts';
import { setSessionRouteRecord } from './session-record.ts';
import { modelVisionCapabilityFromRecords } from './vision.ts';

/** Answers the page's channels for models and routes. A call without a profile is about the active one. */
export const createModelsHandlers = (
  boxStatus: () => BoxStatus,
  readinessChanged: () => void,
): Served<typeof modelsChannels> => ({
  local: {
    'get-model-config': (profile) => {
      const name = profileOrActive(profile);
      // The key variable is looked up by the provider of this same profile's configuration, so
      // both parts of the answer belong together.
      const route = { ...getModelConfig(name), keyVariable: boundEnvKey(getModelConfig(name).provider, name) };
      // Other routes come back without `boxReadOnly`, not with false, so the page has to treat its
      // absence as editable.
      return isBoxModelRoute(route, name) ? { ...route, boxReadOnly: true } : route;
    },
    'get-model-vision-capability': (provider, model, baseUrl, profile, apiMode) =>
      modelVisionCapabilityFromRecords(listLocalCatalogModels(profileOrActive(profile)), {
        provider,
        model,
        baseUrl,
        apiMode,
      }) ?? null,
    'get-session-model-override': (id, profile) => {
      const name = profileOrActive(profile);
      const route = getSessionModelOverride(id, name);
      // Its server may have moved since, and another one have its old address.
      return route && { ...route, baseUrl: addressInProfile(route, name) };
    },
    'resolve-session-route-migration': (id, model, profile) =>
      resolveLocalSessionRouteMigration(id, model, profileOrActive(profile)),
  },
  everywhere: {
    'validate-chat-readiness': async (profile, override) => {
      // The secrets are awaited first, so the verdict is formed with them loaded, and a failure to
      // load them rejects the call. The box's status is read after that wait, so it is as fresh as
      // the check itself.
      const key = profileOrActive(profile);
      await loadCommandSecrets(key);
      return settledChatReadiness(key, override, boxStatus().strangerAt);
    },
    // A conversation's route is kept on this machine, wherever the engine runs.
    'get-session-model-override': (id, profile) => getSessionModelOverride(id, profileOrActive(profile)),
    'set-session-model-override': async (id, override, profile) => {
      // True is answered once the override is stored; a failed write rejects instead of answering
      // false.
      await setSessionModelOverride(id, override, profileOrActive(profile));
      return true;
    },
    'set-session-route-record': (id, record, profile) => {
      // The id arrives twice, beside the record and inside it. A mismatch would file the route
      // under another conversation, so it throws before anything is stored; a null record fails
      // the same test.
      if (record?.sessionId !== id) throw new Error('session-route-record-id-mismatch');
      return setSessionRouteRecord(record, profileOrActive(profile));
    },
    'resolve-session-route-migration': () => null,

    'get-credential-pool': (profile) => getCredentialPool(profileOrActive(profile)),
    'set-credential-pool': (provider, entries, profile) => {
      // The pool is written before the notice goes out, so whoever checks readiness in response
      // finds the new entries. If writing throws, no notice is sent.
      setCredentialPool(provider, entries, profileOrActive(profile));
      readinessChanged();
      return true;
    },
    'add-credential-pool-entry': (provider, apiKey, label, profile) => {
      const entries = addCredentialPoolEntry(provider, apiKey, label, profileOrActive(profile));
      readinessChanged();
      return entries;
    },
  },
});
