/**
 * Engines on other machines: `http/` behind an address, `ssh/` on a host, and beside them what serves every such place.
 *
 * - A refused key or a lost line leads to no other road, and a write is sent once.
 * - The page chats through a loopback pass-through, and never sees the key.
 */
export { createRemoteEngines } from './engines.ts';
export { explainRemoteErrorsIn, RemoteRequestError } from './failure.ts';
export { normalizeRemoteDashboardBaseUrl, type RemoteRequestConfig } from './http/address.ts';
export { httpDefaultModel } from './http/models/handlers.ts';
export { remoteRequestJson } from './http/request.ts';
export { httpClaimSessionForDesktop } from './http/sessions/begun-here.ts';
export { httpTarget } from './http/target.ts';
export { sshDefaultModel } from './ssh/administration/default-model.ts';
export { sshHost } from './ssh/current.ts';
export { sshProfileHome, sshRunEngine } from './ssh/engine-command.ts';
export { sshEditConfig, sshReadConfig, sshReadEnv, sshReadFile, sshSetEnvValues } from './ssh/files.ts';
export { sshClaimSessionForDesktop } from './ssh/history/claim.ts';
