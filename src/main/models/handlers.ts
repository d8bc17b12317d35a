import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Served } from '../../bridge/index.ts';
import type { IntranetStatus } from '../../shared/boxes/status.ts';
import { listLocalCatalogModels } from '../cloud/index.ts';
import {
  addCredentialPoolEntry,
  getCredentialPool,
  getModelConfig,
  loadCommandSecrets,
  resolveGatewayProfile,
  setCredentialPool,
} from '../engine-files/index.ts';
import { isIntranetModelRoute } from '../model-library/index.ts';
import { checkChatReadiness } from './chat-readiness.ts';
import { resolveLocalSessionRouteMigration } from './route-migration.ts';
import { getSessionModelOverride, setSessionModelOverride } from './session-override.ts';
import { setSessionRouteRecord } from './session-record.ts';
import { modelVisionCapabilityFromRecords } from './vision.ts';

/** Answers the page's channels for models and routes. A call without a profile is about the active one. */
export const createModelsHandlers = (boxStatus: () => IntranetStatus): Served<typeof modelsChannels> => ({
  local: {
    'get-model-config': (profile) => {
      const name = resolveGatewayProfile(profile);
      const route = getModelConfig(name);
      return isIntranetModelRoute(route, name) ? { ...route, intranetReadOnly: true } : route;
    },
    'get-model-vision-capability': (provider, model, baseUrl, profile, apiMode) =>
      modelVisionCapabilityFromRecords(listLocalCatalogModels(resolveGatewayProfile(profile)), {
        provider,
        model,
        baseUrl,
        apiMode,
      }) ?? null,
    'resolve-session-route-migration': (id, model, profile) =>
      resolveLocalSessionRouteMigration(id, model, resolveGatewayProfile(profile)),
  },
  everywhere: {
    'validate-chat-readiness': async (profile, override) => {
      const key = resolveGatewayProfile(profile);
      await loadCommandSecrets(key);
      return checkChatReadiness(key, override, boxStatus().strangerAt);
    },
    // A conversation's route is kept on this machine, wherever the engine runs.
    'get-session-model-override': (id, profile) => getSessionModelOverride(id, resolveGatewayProfile(profile)),
    'set-session-model-override': (id, override, profile) => {
      setSessionModelOverride(id, override, resolveGatewayProfile(profile));
      return true;
    },
    'set-session-route-record': (id, record, profile) => {
      if (record?.sessionId !== id) throw new Error('session-route-record-id-mismatch');
      return setSessionRouteRecord(record, resolveGatewayProfile(profile));
    },
    'resolve-session-route-migration': () => null,

    'get-credential-pool': (profile) => getCredentialPool(resolveGatewayProfile(profile)),
    'set-credential-pool': (provider, entries, profile) => {
      setCredentialPool(provider, entries, resolveGatewayProfile(profile));
      return true;
    },
    'add-credential-pool-entry': (provider, apiKey, label, profile) =>
      addCredentialPoolEntry(provider, apiKey, label, resolveGatewayProfile(profile)),
  },
});
