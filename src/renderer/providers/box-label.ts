import type { ListedModel } from '../../shared/models/saved-model.ts';

/** An appliance's provider has only a made-up id; people know it by its site, and by its group there. */
export function boxProviderLabel(row: Pick<ListedModel, 'intranetSource'> | undefined): string | undefined {
  const { siteName, groupKey } = row?.intranetSource ?? {};
  return siteName && groupKey ? `${siteName} · ${groupKey}` : siteName || undefined;
}
