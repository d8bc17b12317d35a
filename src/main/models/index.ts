export { isPrivateOrLoopbackRoute, validateModelRouteBaseUrl } from './base-url.ts';
export { validateChatReadiness } from './chat-readiness.ts';
export { createModelsHandlers } from './handlers.ts';
export { createLibraryHandlers } from './library-handlers.ts';
export { resolveRequestedModelApiMode } from './requested-api-mode.ts';
export { getSessionRouteRecord } from './session-record.ts';
export { ensureSessionRouteTable } from './session-route-table.ts';
export { modelVisionCapabilityFromRecords } from './vision.ts';
