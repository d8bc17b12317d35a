import { createConnectionSettings } from './connection.ts';
import { createEngineFilesHandlers as createHandlers, type EngineFilesDeps } from './handlers.ts';

/** How the application reaches its engine, for the data root that this process opened. */
export const { getConnectionConfig, getPublicConnectionConfig, setConnectionConfig, keepRemoteKeyIn } =
  createConnectionSettings();

/** Answers the page's channels for these files; over SSH they reject with "not-available". */
export const createEngineFilesHandlers = (deps: Pick<EngineFilesDeps, 'isGatewayRunning' | 'letGoOfProfile'> = {}) =>
  createHandlers({ getConnectionConfig, getPublicConnectionConfig, ...deps });

export { deleteProfile, setActiveProfile } from './active-profile.ts';
export { getApiServerKey, getSecret, resolveApiServerKeyWithSource } from './api-server-key.ts';
export { authFilePath, hasOAuthCredentials, type PoolCredential, readAuthFile } from './auth-file.ts';
export {
  changeConfig,
  getConfigValue,
  readConfigDocument,
  setConfigBoolean,
  setConfigNumber,
  setConfigValue,
  writeConfigScalar,
} from './config-file.ts';
export { resolveConnectionApiKeyUpdate } from './connection.ts';
export { inspectContextAccounts } from './context-accounts.ts';
export { contextLookupEndpoint, libraryContextEndpoint, providerContextRouteKey } from './context-endpoint.ts';
export { reconcileLibraryDefaultWindow, reconcileProviderContextWindows } from './context-windows.ts';
export { changeDesktopConfig, type DesktopConfig, readDesktopConfig, writeDesktopConfig } from './desktop-config.ts';
export { digest } from './digest.ts';
export {
  engineEnvironment,
  getEnhancedPath,
  HIDDEN_SUBPROCESS_OPTIONS,
  ostrelCliArgs,
  PYTHON_UTF8_ENV,
  runEngineCommand,
  stripAnsi,
} from './engine-command.ts';
export { enginePaths } from './engine-paths.ts';
export { type EnvValues, readEnv, setEnvValue, unquoteDotenvValue } from './env-file.ts';
export { expectedEnvKeyForModel } from './expected-key.ts';
export { parseJson, setAside } from './json-file.ts';
export {
  checkedManifest,
  emptyBinding,
  intranetProfileKey,
  intranetRuntimeVersion,
  type ManagedBinding,
  managedProviderKeys,
  type OwnershipManifest,
  profileOwnership,
  rootOwnership,
} from './managed-ownership.ts';
export { customEndpointKeyResolvable, getModelConfig, getModelContextLengthOverride } from './model-config.ts';
export { boundPersonalEnvKey, type PersonalBindingPlan, planPersonalBinding } from './personal-binding.ts';
export { getPlatformEnabled, PLATFORM_RULES, setPlatformEnabled } from './platform-switches.ts';
export { pidIsAlive, pidIsAliveAs } from './process-image.ts';
export {
  activeStateDbPath,
  getActiveProfileNameSync,
  isValidNamedProfileName,
  isValidProfileName,
  normalizeProfileName,
  PROFILE_NAME_ERROR,
  type ProfilePaths,
  profileHome,
  profileKey,
  profilePaths,
  resolveGatewayProfile,
} from './profile-home.ts';
export { listProfiles } from './profile-list.ts';
export { type FileImage, fileBytes, safeWriteFile } from './publish.ts';
export { getReasoningOverrides, reasoningOverrideForModel } from './reasoning-overrides.ts';
export { type LibraryWindow, setModelConfig } from './set-model-config.ts';
export { changeSharedFile, publishIfUnchanged } from './shared-file.ts';
export {
  type ExpectedSource,
  prepareFileRemoval,
  prepareFileReplacement,
  removeIfUnchanged,
  type StagedFileChange,
} from './staged-change.ts';
export { editYamlNode, type YamlEditOptions } from './yaml/edit.ts';
