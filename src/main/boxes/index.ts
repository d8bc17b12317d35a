/** Boxes: the machines on the office network whose models, services, secrets and skills arrive in the user's profiles. */
export { type Boxes, createBoxes } from './controller/controller.ts';
export { createBoxesHandlers } from './controller/handlers.ts';
export { forgetFormerBoxes } from './session/left-routes.ts';
export { pendingJournals } from './session/leftovers.ts';
export { settleBoxJournals } from './session/settle.ts';
