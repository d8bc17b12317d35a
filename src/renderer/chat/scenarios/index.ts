/** Ready-made tasks that fill a chat's draft. Nothing here sends anything. */
export { WorkScenariosSession } from './session.tsx';
export { ScenarioStarters } from './starters.tsx';
export type { WorkScenarioRequest } from './types.ts';
