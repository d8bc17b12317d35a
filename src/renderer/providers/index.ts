/** What the interface knows of model providers: the choices it offers, and the credentials they need. */
export { LOCAL_PRESETS } from '../../shared/models/providers.ts';
export {
  type CatalogRefreshResult,
  invalidateCatalogRefresh,
  MODEL_CATALOG_REFRESH_RESULT,
  refreshScopedModelCatalog,
} from './catalog-refresh.ts';
export { type CredentialField, type CredentialSection, SETTINGS_SECTIONS } from './credentials.ts';
export {
  DASHSCOPE_ENDPOINTS,
  OAUTH_PROVIDERS,
  OPENAI_COMPATIBLE_BASE_URLS,
  PROVIDER_CARDS,
  PROVIDERS,
  type ProviderCard,
} from './providers.ts';
export { modelSwitchFailureText } from './switch-texts.ts';
export { type DiscoveredModels, useDiscoveredModels } from './use-discovered-models.ts';
