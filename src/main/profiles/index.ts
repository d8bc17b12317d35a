/** A profile's life: made, prepared, made active, deleted. Its files are read and written by `engine-files`. */

export { createFilledProfile, createProfile, removeUnfinishedProfiles } from './create.ts';
export { bootstrapFirstInstallModel, migrateProfiles } from './first-run/start.ts';
export { createProfileHandlers } from './handlers.ts';
