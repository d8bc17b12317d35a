import type { ListedModel } from '../../shared/models/saved-model.ts';

/** A box's provider has only a made-up id; people know it by its site, and by its group there. */
export function boxProviderLabel(row: Pick<ListedModel, 'boxSource'> | undefined): string | undefined {
  const { siteName, groupKey } = row?.boxSource ?? {};
  return siteName && groupKey ? `${siteName} · ${groupKey}` : siteName || undefined;
}
