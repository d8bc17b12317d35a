/**
 * What the interface knows of model providers: the choices it offers, the credentials they need, and the editor of a
 * route.
 *
 * - Pages send only keys that were typed. Which one a server gets otherwise, `engine-files` decides.
 */
export { type CredentialSection, SETTINGS_SECTIONS } from '../../shared/engine/credentials.ts';
export {
  addressAfterChoice,
  boundProviderName,
  isCustomProvider,
  isServerAddress,
  modelConfigBaseUrlForProvider,
  ownKeyAddress,
  serverAddressIn,
  takesAddress,
  vendorKeyVariable,
} from './addresses.ts';
export { boxProviderLabel } from './box-label.ts';
export { BrandLogo } from './brand-logo.tsx';
export {
  invalidateCatalogRefresh,
  refreshScopedModelCatalog,
} from './catalog-refresh.ts';
export { detectProviderFromUrl } from './detection.ts';
export { goToProviders, type ProvidersErrand, providersErrand } from './go-to-providers.ts';
export { tellOfDefault } from './kept-waiting.ts';
export { KeyField } from './keys/key-field.tsx';
export { lacksKey } from './lacks-key.ts';
export { ModelField } from './model-field.tsx';
export {
  isVisibleCredentialEntry,
  isVisibleProviderEntry,
  plainProvider,
  providerLabelKey,
  SUPPORTED_PROVIDER_IDS,
  vendorLabelKey,
} from './offered.ts';
export { withOwnKey } from './own-key.ts';
export { OAUTH_PROVIDERS, PROVIDERS } from './providers.ts';
export { missingIn, showsAddress } from './route/draft.ts';
export type { RouteEditor } from './route/editor.ts';
export { RouteFields, RouteNotice } from './route/route-fields.tsx';
export { useRouteEditor } from './route/use-route-editor.ts';
export { modelSwitchFailureText } from './switch-texts.ts';
export { useDiscoveredModels } from './use-discovered-models.ts';
export { useModelCatalogRefresh } from './use-model-catalog-refresh.ts';
export { useServerKey } from './use-server-key.ts';
