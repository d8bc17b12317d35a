/** The engine's settings, keys and models, as its files hold them, and how its commands are run. */

import { createEngineFilesHandlers as createHandlers, type EngineFilesDeps } from './handlers.ts';
import { createConnectionSettings } from './settings/connection-settings.ts';

/** How the application reaches its engine, for the data root that this process opened. */
export const { getConnectionConfig, getPublicConnectionConfig, setConnectionConfig, keepRemoteKeyIn } =
  createConnectionSettings();

/** Answers the page's channels for these files. */
export const createEngineFilesHandlers = (deps: Omit<EngineFilesDeps, 'getPublicConnectionConfig'>) =>
  createHandlers({ getPublicConnectionConfig, ...deps });

export { getApiServerKey, resolveApiServerKeyWithSource, saveApiServerKey } from './keys/api-server-key.ts';
export { authFilePath, hasOAuthCredentials, parseAuthFile, readAuthFile } from './keys/auth-file.ts';
export { certainSecretMap, isCommandSecret, loadCommandSecrets, resolvedSecretMap } from './keys/command-secrets.ts';
export {
  addCredentialPoolEntry,
  credentialPoolOf,
  getCredentialPool,
  setCredentialPool,
  withPoolEntries,
  withPoolKey,
} from './keys/credential-pool.ts';
export { boundEnvKey, expectedEnvKeyForModel } from './keys/expected-key.ts';
export { ensureInstallId, giveInstallId, installIdOf } from './keys/install-id.ts';
export { addCommandSecrets, getSecret } from './keys/secrets.ts';
export { inspectContextAccounts } from './model/context-accounts.ts';
export { contextLookupEndpoint, libraryContextEndpoint, providerContextRouteKey } from './model/context-endpoint.ts';
export { reconcileLibraryDefaultWindow, reconcileProviderContextWindows } from './model/context-windows.ts';
export {
  addressInProfile,
  bindKeylessServers,
  getsOwnKeyOnly,
  isGivenKey,
  type KeylessServer,
} from './model/keyless-servers.ts';
export { customEndpointKeyResolvable, getModelConfig, getModelContextLengthOverride } from './model/model-config.ts';
export { isPlainHttpUrl, planPersonalBinding } from './model/personal-binding.ts';
export { providerAccounts, routeNamesProvider } from './model/provider-accounts.ts';
export { keepKeyWithServer, NO_KEY, rowWithKeyFor } from './model/server-keys.ts';
export { hasOwnKey, isAt, nameForServer } from './model/server-names.ts';
export { editModelRoute, effectiveBaseUrl, type NewModelConfig, setModelConfig } from './model/set-model-config.ts';
export { deleteProfile, setActiveProfile } from './profiles/active-profile.ts';
export { assertAsItWasRead } from './profiles/as-it-was-read.ts';
export { askSecretManagers, prepareProfileForStart } from './profiles/before-start.ts';
export { listProfileNames, listProfiles } from './profiles/profile-list.ts';
export {
  avatarPatch,
  colorPatch,
  PROFILE_META_FILE,
  type ProfileMeta,
  withProfileMeta,
} from './profiles/profile-meta.ts';
export { DEFAULT_SOUL, writeSoul } from './profiles/soul.ts';
export {
  COMMAND_LIMIT_MS,
  type EngineCommandResult,
  engineEnvironment,
  getEnhancedPath,
  isEngineCommandAtWork,
  ostrelCliArgs,
  PYTHON_UTF8_ENV,
  profileArgs,
  runEngineCommand,
  stripAnsi,
  untilCommandEnds,
} from './program/engine-command.ts';
export { knownLog, logFolder, logLineCount, MOST_LOG_BYTES, OWN_LOG, readLogs, readTail } from './program/logs.ts';
export {
  getAuxiliaryConfig,
  resetAuxiliaryToAuto,
  setAuxiliaryRoute,
  setAuxiliaryTask,
} from './settings/auxiliary-tasks.ts';
export {
  changeConfig,
  editConfig,
  editScalar,
  getConfigValue,
  readConfigDocument,
  setConfigValue,
} from './settings/config-file.ts';
export { recoverConfigYaml } from './settings/config-recovery.ts';
export { resolveConnectionApiKeyUpdate } from './settings/connection-settings.ts';
export { changeDesktopConfig, readDesktopConfig } from './settings/desktop-config.ts';
export { editedEnvText, readEnv, setEnvValue, setEnvValues } from './settings/env-file.ts';
export { type EnvValues, envStatements, parseEnv } from './settings/env-text.ts';
export { findFileFaults } from './settings/file-faults.ts';
export { isPlatformEnvKey, withoutMessengers } from './settings/messenger-keys.ts';
export { editPlatformSwitch, getPlatformEnabled, platformSwitchesOf } from './settings/platform-switches.ts';
export {
  environmentFinisher,
  type FinishEnvironment,
  findDesktopProxiesWith,
  proxyInForce,
  withProxy,
} from './settings/proxy.ts';
export { keepReasoningPreferenceIn } from './settings/reasoning-language.ts';
export {
  getReasoningOverrides,
  reasoningOverrideForModel,
  reasoningOverridesOf,
} from './settings/reasoning-overrides.ts';
export {
  desktopToolsetsOf,
  editDesktopToolset,
  editMessagingToolset,
  getPlatformToolsets,
  platformToolsetsOf,
  setMessagingPlatformToolsetEnabled,
  validatePlatformToolsetKey,
} from './settings/toolsets.ts';
