/** Boxes: the machines on the office network whose models, services, secrets and skills arrive in the user's profiles. */
export { type Boxes, createBoxes } from './controller/controller.ts';
export { createBoxesHandlers } from './controller/handlers.ts';
export { knowsBoxes } from './distribution.ts';
export { pendingJournals } from './session/leftovers.ts';
export { createManagedConfigSession } from './session/session.ts';
export { settleBoxJournals } from './session/settle.ts';
export type { Admission, ManagedConfigSession, ManagedSessionOptions, SessionStatus } from './session/types.ts';
export { copySharedSkillToPersonal, type SkillCopyResult } from './skills/personal-copy.ts';
export { readSharedSkillList, readSharedSkillSnapshot, type SharedSkillSnapshot } from './skills/state.ts';
export { createSkillStore } from './skills/store.ts';
export { deviceIdForBoxes } from './sync/device-id.ts';
export { synchronizeBox } from './sync/synchronize.ts';
export type { BoxSyncRequest, BoxSyncResult, SyncProgress } from './sync/types.ts';
export { BOX_CLIENT_VERSION, parseBoxAddress } from './wire/protocol.ts';
