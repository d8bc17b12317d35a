import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { isRowOf } from './rows.ts';

export async function isDefaultRow(row: ListedModel, profile: string): Promise<boolean> {
  const active = await window.ostrelAPI.getModelConfig(profile);
  return !active.boxReadOnly && isRowOf(row, active);
}

/** Moves the profile's default along with a row. Rejects when it didn't move. */
export async function moveDefault({ provider, model, baseUrl, apiMode }: CheckedRoute, profile: string): Promise<void> {
  if (!(await window.ostrelAPI.setModelConfig(provider, model, baseUrl, profile, apiMode)))
    throw new Error('default-not-moved');
}
