/**
 * Boxes: the machines on the office network whose models, services, secrets and skills arrive in the user's profiles.
 *
 * - A box owns only what `intranet-managed.json` lists. A name or a `.env` line of the user's is never overwritten.
 * - What it would run, or send to other machines, waits for the user's yes (`consent/`).
 * - An entry that is odd, refused or waiting costs only itself, and says why at its row.
 * - Each change goes through the data root's one session and a journal, which the start settles first of all.
 * - It writes, and restarts engines, only between answers. What takes long goes on between the runs (`beside.ts`).
 * - A snapshot is what stands in the files; `controller/in-effect.ts` tells what of that the engines use.
 * - Usage goes out as whole day totals, each report unchanged until it is answered.
 * - Where a box moves, its chats and the other profiles follow. Where another box answers, they can't send.
 * - Its requests go past every proxy. Trials that search run in a network of their own (`tests/office-network.ts`).
 */
export { type Boxes, createBoxes } from './controller/controller.ts';
export { createBoxesHandlers } from './controller/handlers.ts';
export { forgetFormerBoxes } from './session/left-routes.ts';
export { pendingJournals } from './session/leftovers.ts';
export { settleBoxJournals } from './session/settle.ts';
