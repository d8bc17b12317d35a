export type { ModelRouteOverride } from '../../shared/model-route.ts';
export { validateModelRouteBaseUrl } from './base-url.ts';
export { validateChatReadiness } from './chat-readiness.ts';
export { effectiveModelRoute } from './effective-route.ts';
export { modelsHandlers } from './handlers.ts';
export { changeModels, listModels, readModels, resolveLibraryModelEntry, writeModels } from './library.ts';
export { resolveRequestedModelApiMode } from './requested-api-mode.ts';
export { getSessionRouteRecord } from './session-record.ts';
export { resolveModelVisionCapability } from './vision.ts';
