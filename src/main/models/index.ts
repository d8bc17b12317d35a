export { effectiveModelRoute, type ModelRouteOverride } from './effective-route.ts';
export { readModels } from './library.ts';
