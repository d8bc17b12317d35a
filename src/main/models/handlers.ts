import type { modelsChannels } from '../../bridge/channels/models.ts';
import type { Handlers } from '../../bridge/index.ts';
import { getConnectionConfig, getModelConfig, resolveGatewayProfile } from '../engine-files/index.ts';
import { checkChatReadiness } from './chat-readiness.ts';
import { listModels } from './library.ts';
import { resolveLocalSessionRouteMigration } from './route-migration.ts';
import { getSessionModelOverride, setSessionModelOverride } from './session-override.ts';
import { setSessionRouteRecord } from './session-record.ts';
import { modelVisionCapabilityFromRecords } from './vision.ts';

const isLocal = () => getConnectionConfig().mode === 'local';

/** For what an engine on another machine would have to answer, which isn't possible yet. */
const local =
  <Args extends unknown[], Result>(answer: (...args: Args) => Result) =>
  (...args: Args): Result => {
    if (!isLocal()) throw new Error('not-available');
    return answer(...args);
  };

/** Answers the page's channels for models and routes. A call without a profile is about the active one. */
export const modelsHandlers: Handlers<typeof modelsChannels> = {
  'get-model-config': local((profile) => getModelConfig(resolveGatewayProfile(profile))),
  'validate-chat-readiness': (profile, override) => checkChatReadiness(resolveGatewayProfile(profile), override),
  'list-models': local(() => listModels()),
  'get-model-vision-capability': local(
    (provider, model, baseUrl, _profile, apiMode) =>
      modelVisionCapabilityFromRecords(listModels(), { provider, model, baseUrl, apiMode }) ?? null,
  ),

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
  'resolve-session-route-migration': (id, model, profile) =>
    isLocal() ? resolveLocalSessionRouteMigration(id, model, resolveGatewayProfile(profile)) : null,
};
