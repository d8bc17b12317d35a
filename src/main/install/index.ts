import { selfCheckRecord, updateFlag } from '../engine-state/index.ts';
import { createHandlers, type InstallDeps } from './handlers.ts';

/** Answers the page's channels for the engine's installation. Called once, after the data root was chosen. */
export const createInstallHandlers = (deps: InstallDeps) =>
  createHandlers(deps, { updateFlag, record: selfCheckRecord });

export { forwardRendererSessionRouteDiagnostic } from './logs.ts';
