/**
 * The saved models, and the route that a profile really uses. Lies below `cloud` and `models`, which both ask it.
 *
 * - A server of the user's own, or a stranger's, gets its own key or none (`keyless`), never a general one.
 * - One that was saved before this rule keeps what it had, until it gets another key or is refused for want of one.
 */
export {
  isBoxModelRoute,
  isFormerBoxRoute,
  isOwnedBoxProviderAlias,
  listBoxModels,
  readableBoxModels,
} from './box-rows.ts';
export {
  bindLegacyContextWindowAccount,
  type ContextWindowAccountProof,
  getLegacyContextWindowAccount,
} from './context-windows/accounts.ts';
export { readContextWindowModels, resolveLibraryContextEntry } from './context-windows/links.ts';
export { prepareLibraryModelContextWindow } from './context-windows/write.ts';
export { keepDefaultsKey } from './defaults-key.ts';
export { addModel, removeModel, updateModel } from './editing.ts';
export { effectiveModelRoute } from './effective-route.ts';
export { bindOwnServer, bindStranger, keepKeysFromStrangers } from './keyless.ts';
export {
  dedupeSavedModels,
  libraryIdentity,
  normalizeContextLength,
  readModels,
  resolveLibraryModelEntry,
} from './library.ts';
export { listModels } from './listing.ts';
export { type CatalogEntry, ensureCatalogModels, ensureManagedModel } from './managed-rows.ts';
export { nameServersAtFirstStart } from './seeding.ts';
export { DEFAULT_MODELS } from './shipped.ts';
