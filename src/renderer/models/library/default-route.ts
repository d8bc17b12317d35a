import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { t } from '../../i18n/index.ts';
import { dismissToast, toast } from '../../ui/index.ts';
import { isRowOf } from './rows.ts';

export async function isDefaultRow(row: ListedModel, profile: string): Promise<boolean> {
  const active = await window.ostrelAPI.getModelConfig(profile);
  return !active.boxReadOnly && isRowOf(row, active);
}

/** Moves the profile's default along with a row, and says so if that has to wait. Rejects when it didn't move. */
export async function moveDefault({ provider, model, baseUrl, apiMode }: CheckedRoute, profile: string): Promise<void> {
  const api = window.ostrelAPI;
  const id = `default-waits-${profile}`;
  const waits = await api.isEngineRenewalWaiting(profile).catch(() => false); // Only chooses the words.
  if (waits) toast(t('providers.waitsForAnswer'), { id, durationMs: null });
  const moved = await api.setModelConfig(provider, model, baseUrl, profile, apiMode).finally(() => dismissToast(id));
  if (!moved) throw new Error('default-not-moved');
}
