import type { modelsChannels } from '../../../bridge/channels/models.ts';
import type { Handlers } from '../../../bridge/index.ts';
import { modelVisionCapabilityFromRecords } from '../../models/index.ts';
import type { RemoteRequestConfig } from '../http/address.ts';
import { remoteListModels, remoteVisionModelLibrary } from '../http/models/library.ts';
import { remoteGetModelConfig, remoteSetModelConfig } from '../http/models/route.ts';
import {
  createDefaultModelHandlers,
  type FarDefaultModel,
  type ModelChangeDeps,
  requestedManagedCredentialSlot,
} from '../model-change.ts';
import { sshHost } from './current.ts';

const dashboardOf = async (profile?: string): Promise<RemoteRequestConfig> => ({
  ...(await sshHost().gateways.target(profile)),
  service: 'dashboard',
});

const defaultModel: FarDefaultModel = {
  read: async (profile) => remoteGetModelConfig(await dashboardOf(profile)),
  write: async (route, profile) =>
    remoteSetModelConfig(await dashboardOf(profile), route, requestedManagedCredentialSlot(route, profile)),
};

export const createSshModelHandlers = (deps: ModelChangeDeps) =>
  ({
    ...createDefaultModelHandlers(defaultModel, deps),
    'list-models': async (profile) => remoteListModels(await dashboardOf(profile)),
    async 'get-model-vision-capability'(provider, model, baseUrl, profile, apiMode) {
      const rows = await remoteVisionModelLibrary(await dashboardOf(profile));
      return modelVisionCapabilityFromRecords(rows, { provider, model, baseUrl, apiMode }) ?? null;
    },
  }) satisfies Handlers<typeof modelsChannels>;
