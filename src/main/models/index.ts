export { isPrivateOrLoopbackRoute, validateModelRouteBaseUrl } from './base-url.ts';
export { validateChatReadiness } from './chat-readiness.ts';
export { createModelsHandlers } from './handlers.ts';
export { createLibraryHandlers } from './library-handlers.ts';
export { resolveRequestedModelApiMode } from './requested-api-mode.ts';
export { getSessionRouteRecord } from './session-record.ts';
export { modelVisionCapabilityFromRecords, resolveModelVisionCapability } from './vision.ts';
