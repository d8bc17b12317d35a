import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { tellOfDefault } from '../../providers/index.ts';
import { isRowOf } from './rows.ts';

export async function isDefaultRow(row: ListedModel, profile: string): Promise<boolean> {
  const active = await window.ostrelAPI.getModelConfig(profile);
  return !active.boxReadOnly && isRowOf(row, active);
}

/**
 * Moves the profile's default along with a row. Rejects when it didn't move; false when it has to wait for the agent's
 * work, and a notice tells the rest.
 */
export async function moveDefault(
  { provider, model, baseUrl, apiMode }: CheckedRoute,
  profile: string,
): Promise<boolean> {
  const change = window.ostrelAPI.setModelConfigDetailed(provider, model, baseUrl, profile, apiMode);
  const outcome = await tellOfDefault({ profile, model: model.split('/').at(-1) || model }, change);
  if (outcome === 'waiting' || outcome?.code === 'given-way') return false;
  if (!outcome?.ok) throw new Error('default-not-moved');
  return true;
}
