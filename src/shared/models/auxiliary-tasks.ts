import type { ReasoningLevel } from '../chat/reasoning-effort.ts';
import type { ModelRoute } from './model-route.ts';

/** The side tasks for which the engine can use another model than the chat's. */
export const AUX_TASK_SLOTS = [
  'vision',
  'web_extract',
  'compression',
  'skills_hub',
  'approval',
  'mcp',
  'title_generation',
  'triage_specifier',
  'kanban_decomposer',
  'profile_describer',
  'curator',
] as const;

export type AuxSlot = (typeof AUX_TASK_SLOTS)[number];

export const isAuxSlot = (task: unknown): task is AuxSlot => AUX_TASK_SLOTS.includes(task as AuxSlot);

/** The provider "auto" lets the engine choose. The engine keeps no API mode for a side task. */
export type AuxiliaryRoute = Omit<ModelRoute, 'apiMode'>;

export interface AuxiliaryTaskConfig extends AuxiliaryRoute {
  task: AuxSlot;
  reasoningEffort: ReasoningLevel;
}
