import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { isDefaultRow, moveDefault } from './default-route.ts';
import { routeAddressOf } from './rows.ts';

/**
 * Removes a row. If it was the default, the first other one that can answer takes its place before; without such a one
 * the default stays as it is. Answers the new default, if it is that already. Rejects when the row stays.
 */
export async function deleteModel(row: ListedModel, rows: readonly ListedModel[], profile: string) {
  if (row.boxReadOnly) return undefined;
  const others = rows.filter(({ id, health }) => id !== row.id && health !== 'outage');
  const successor = (await isDefaultRow(row, profile)) && (await firstReady(others, profile));
  const hasMoved = successor && (await moveDefault(successor, profile));
  await window.ostrelAPI.removeModel(row.id, profile);
  return hasMoved ? successor : undefined;
}

async function firstReady(rows: readonly ListedModel[], profile: string) {
  for (const row of rows) {
    const route = { provider: row.provider, model: row.model, baseUrl: routeAddressOf(row), apiMode: row.apiMode };
    if ((await window.ostrelAPI.validateChatReadiness(profile, route)).ok) return route;
  }
  return undefined;
}
