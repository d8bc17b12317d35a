import { createHandlers, type InstallDeps } from './handlers.ts';
import { createSelfCheckRecord } from './self-check-record.ts';
import { createUpdateFlag } from './update-flag.ts';

const updateFlag = createUpdateFlag();
const record = createSelfCheckRecord();

export const { markBackendUpdateInFlight, isBackendUpdateInFlight, backendUpdateGeneration } = updateFlag;

export const { getBackendSelfCheck, onBackendSelfCheck, setBackendSelfCheck } = record;

/** Answers the page's channels for the engine's installation. Called once, after the data root was chosen. */
export const createInstallHandlers = (deps: InstallDeps) => createHandlers(deps, { updateFlag, record });

export { forwardRendererSessionRouteDiagnostic } from './logs.ts';
export { redactInstallerText } from './redaction.ts';
