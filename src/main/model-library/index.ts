/** The saved models, and the route that a profile really uses. Lies below `cloud` and `models`, which both ask it. */
export { effectiveModelRoute } from './effective-route.ts';
export { changeModels, listModels, readModels, resolveLibraryModelEntry, writeModels } from './library.ts';
