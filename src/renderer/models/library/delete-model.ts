import { type ListedModel, UNSAVED_DEFAULT_ID } from '../../../shared/models/saved-model.ts';
import { isDefaultRow, moveDefault } from './default-route.ts';
import { routeAddressOf } from './rows.ts';

/**
 * Removes a row. If it was the default, the first other one that can answer takes its place before; without such a one
 * the default stays as it is. False when it is listed only for being that default. Rejects when the row stays.
 */
export async function deleteModel(row: ListedModel, rows: readonly ListedModel[], profile: string): Promise<boolean> {
  if (row.boxReadOnly) return true;
  const others = rows.filter(({ id, health }) => id !== row.id && health !== 'outage');
  const successor = (await isDefaultRow(row, profile)) && (await firstReady(others, profile));
  if (successor) await moveDefault(successor, profile);
  await window.ostrelAPI.removeModel(row.id, profile);
  return Boolean(successor) || row.id !== UNSAVED_DEFAULT_ID;
}

async function firstReady(rows: readonly ListedModel[], profile: string) {
  for (const row of rows) {
    const route = { provider: row.provider, model: row.model, baseUrl: routeAddressOf(row), apiMode: row.apiMode };
    if ((await window.ostrelAPI.validateChatReadiness(profile, route)).ok) return route;
  }
  return undefined;
}
