/** Changes of a profile's default model and credentials, carried through to its running processes. */
export { hasNoModelSelection } from './first-default.ts';
export { createModelSwitch } from './handlers.ts';
export { runtimeConfigEquals } from './transaction/runtime-config.ts';
