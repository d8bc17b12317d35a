import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { DEEPSEEK_BASE_URL, DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import { modelRouteUsesManagedRelay, seedRelayEndpoints } from '../../cloud/index.ts';
import {
  editConfig,
  getApiServerKey,
  getConfigValue,
  getModelConfig,
  giveInstallId,
  readEnv,
  recoverConfigYaml,
  saveApiServerKey,
  setEnvValues,
  setModelConfig,
} from '../../engine-files/index.ts';
import { enginePaths, profileExists, profilePaths } from '../../profile-paths/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { unlessReadOnly } from '../../shared-files/index.ts';
import {
  backfillManagedVisionCapability,
  type Pin,
  pinAgentMaxTurns,
  pinCloudSttProvider,
  pinCompressionCostGuard,
  pinExcludedProviders,
  pinLocalTtsProvider,
  pinSecretVaultsDisabled,
  pinSttLanguage,
} from './pins.ts';

interface BootstrapOptions {
  /** The model in the file is the factory's, not the user's. */
  replaceFactoryConfig?: boolean;
  /** Somebody else writes the managed default route, later. */
  deferManagedDefault?: boolean;
  preserveModelCapability?: boolean;
}

const COMMON_PINS: Pin[] = [
  pinLocalTtsProvider,
  pinSttLanguage,
  pinCloudSttProvider,
  pinExcludedProviders,
  ...pinSecretVaultsDisabled,
  pinCompressionCostGuard,
];

/**
 * Prepares a profile so that chatting works out of the box; a second run writes nothing. True only when it wrote the
 * managed default route. Never throws: a profile whose files can't be written goes on with what it has.
 */
export function bootstrapDefaultProvider(profile?: string, options: BootstrapOptions = {}): boolean {
  try {
    if (!existsSync(enginePaths.OSTREL_REPO) || !profileExists(profile)) return false;
    if (recoverConfigYaml(profilePaths(profile).configFile).status === 'refused') {
      console.warn('[config] I-353: 配置未自动恢复，原件已保留，请联系支持人员。');
      return false;
    }
    return prepare(profile, options);
  } catch (error) {
    console.warn('[config] the profile was not prepared:', (error as Error).message);
    return false;
  }
}

/** Everything but the model route, which stays the user's. */
export function pinProfile(profile?: string): void {
  bootstrapDefaultProvider(profile, { deferManagedDefault: true, preserveModelCapability: true });
}

function prepare(profile: string | undefined, options: BootstrapOptions): boolean {
  const { replaceFactoryConfig, deferManagedDefault, preserveModelCapability } = options;
  const isOnline = getArtifactCapabilities().distribution === 'online';
  const env = readEnv(profile);
  seedOwnKeys(profile);
  if (isOnline) seedRelayEndpoints(env, profile);
  if (env.DEEPSEEK_API_KEY?.trim()) {
    applyPins(profile, [pinLocalTtsProvider, pinCloudSttProvider]);
    return false;
  }

  const route = getModelConfig(profile);
  const hasModel = route.model.trim() !== '';
  const hasOtherProvider = !['', 'deepseek', 'auto'].includes(route.provider.trim());
  const paysOwnTurns =
    deferManagedDefault &&
    !replaceFactoryConfig &&
    hasModel &&
    hasOtherProvider &&
    !modelRouteUsesManagedRelay(profile);
  const keepsTurnLimit = paysOwnTurns && getConfigValue('agent.max_turns', profile) !== null;
  applyPins(profile, [
    ...(keepsTurnLimit ? [] : [pinAgentMaxTurns]),
    ...COMMON_PINS,
    ...(isOnline && !preserveModelCapability ? [backfillManagedVisionCapability(route)] : []),
  ]);

  if (!isOnline || deferManagedDefault || (!replaceFactoryConfig && (hasModel || hasOtherProvider))) return false;
  const managed = { provider: 'deepseek', model: DEEPSEEK_MODEL, baseUrl: DEEPSEEK_BASE_URL };
  setModelConfig({ ...managed, contextLength: null, apiMode: null, supportsVision: true }, profile);
  // The file may have been made just now.
  applyPins(profile, [pinAgentMaxTurns, ...COMMON_PINS]);
  return true;
}

function seedOwnKeys(profile?: string): void {
  const key = `desk-${randomUUID()}`;
  const isSeeded = unlessReadOnly(() =>
    setEnvValues((present) => (present.API_SERVER_KEY?.trim() ? {} : { API_SERVER_KEY: key }), profile),
  );
  if (!isSeeded && !getApiServerKey(profile)) saveApiServerKey(key, profile);
  giveInstallId(profile);
}

/** In one edit. Should that fail, each tries alone: a setting that can't be written must not cost the others. */
function applyPins(profile: string | undefined, pins: readonly Pin[]): void {
  try {
    editConfig(profile, (config) => {
      for (const pin of pins) pin(config);
    });
  } catch (error) {
    if (pins.length === 1) console.warn('[config] a setting was not pinned:', (error as Error).message);
    else for (const pin of pins) applyPins(profile, [pin]);
  }
}
