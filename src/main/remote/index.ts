/** Engines on other machines. `http/` serves one behind an address; what stands beside it serves every such place. */
export { createRemoteEngines } from './engines.ts';
export { explainRemoteErrorsIn, RemoteError, RemoteRequestError, shouldUseLegacyRemoteFallback } from './failure.ts';
export { normalizeRemoteDashboardBaseUrl, type RemoteRequestConfig, remoteRestService } from './http/address.ts';
export { httpDefaultModel } from './http/models/handlers.ts';
export { remoteRequestJson } from './http/request.ts';
export { httpTarget, withRemoteDashboard } from './http/target.ts';
export { sshDefaultModel } from './ssh/administration/default-model.ts';
export { sshHost } from './ssh/current.ts';
export { profileWords, sshProfileHome, sshRunEngine } from './ssh/engine-command.ts';
export { sshChangeFile, sshEditConfig, sshReadConfig, sshReadEnv, sshReadFile, sshSetEnvValues } from './ssh/files.ts';
export { sshClaimSessionForDesktop } from './ssh/history/claim.ts';
