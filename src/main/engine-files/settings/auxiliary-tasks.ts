/*
 * Reads and writes the `auxiliary` section of a profile's `config.yaml`, which holds a provider,
 * model and address per task. Reading fills gaps with defaults; both writers go through
 * `setAuxiliaryRoute` inside one `editConfig` session, so a change to many tasks is a single
 * write.
 */
import { canonicalizeReasoningEffort } from '../../../shared/chat/reasoning-effort.ts';
import {
  AUX_TASK_SLOTS,
  type AuxiliaryRoute,
  type AuxiliaryTaskConfig,
  isAuxSlot,
} from '../../../shared/models/auxiliary-tasks.ts';
import { scalarText, type YamlSession } from '../../shared-files/index.ts';
import { editConfig, readConfig } from './config-file.ts';

/** Which model does each of the engine's side tasks. */
export function getAuxiliaryConfig(profile?: string | null): AuxiliaryTaskConfig[] {
  const config = readConfig(profile);
  return AUX_TASK_SLOTS.map((task) => {
    const field = (name: string) => scalarText(config, ['auxiliary', task, name]) ?? '';
    return {
      task,
      provider: field('provider') || 'auto',
      model: field('model'),
      baseUrl: field('base_url'),
      reasoningEffort: canonicalizeReasoningEffort(field('reasoning_effort')),
    };
  });
}

export function setAuxiliaryTask(task: string, route: Partial<AuxiliaryRoute>, profile?: string | null): void {
  // Checked before the file is opened, so an unknown name never becomes a key in it.
  if (!isAuxSlot(task)) throw new Error(`unknown auxiliary task: ${task}`);
  editConfig(profile, (config) => setAuxiliaryRoute(config, task, route), { create: true });
}

/** Lets the engine choose for every task. */
export function resetAuxiliaryToAuto(profile?: string | null): void {
  // Without `create` a missing file stays missing; it reads as `auto` for every task anyway.
  editConfig(profile, (config) => {
    for (const task of AUX_TASK_SLOTS) setAuxiliaryRoute(config, task, {});
  });
}

/** The task's other settings, its reasoning level among them, stay. */
export function setAuxiliaryRoute(config: YamlSession, task: string, route: Partial<AuxiliaryRoute>): void {
  // A field left out is cleared, not kept: `{ provider: 'custom' }` also empties the model and the
  // address.
  config.set(['auxiliary', task, 'provider'], route.provider || 'auto');
  config.set(['auxiliary', task, 'model'], route.model || '');
  config.set(['auxiliary', task, 'base_url'], route.baseUrl || '');
}
