import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { textOf } from '../../../shared/record.ts';
import { boxProviderLabel, plainProvider, providerLabelKey, vendorLabelKey } from '../../providers/index.ts';

export const OLLAMA_CLOUD_PROVIDER = 'ollama-cloud';

type Marks = Pick<
  ListedModel,
  | 'health'
  | 'healthMessage'
  | 'badge'
  | 'description'
  | 'promotionText'
  | 'managedSourceUnverified'
  | 'managedCatalogCurrent'
  | 'suggestedManagedRecordIds'
>;

/** One choice of the picker. */
export interface ModelOption extends SessionModelOverride, Marks {
  id: string;
  label: string;
  /** The site of the box that brings it, or a key of the texts. */
  boxSite?: string;
  /** It stands for one of several accounts at its endpoint. */
  windowAccountLinked?: boolean;
}

export interface ModelGroup {
  provider: string;
  /** A key of the texts, or the name itself. */
  providerLabel: string;
  models: ModelOption[];
}

/** What the service offers now takes the place of the rows that were saved for it. */
export function mergeLiveOllamaCloudModels(
  rows: readonly ListedModel[],
  liveIds: readonly string[] = [],
): readonly ListedModel[] {
  if (liveIds.length === 0) return rows;
  const provider = OLLAMA_CLOUD_PROVIDER;
  const baseUrl = canonicalProviderBaseUrl(provider) ?? '';
  const live = [...new Set(liveIds)]
    .sort()
    .map((model) => ({ id: '', name: `Ollama Cloud · ${model}`, provider, model, baseUrl, createdAt: 0 }));
  return [...rows.filter((row) => row.provider !== provider), ...live];
}

/** Groups and their rows keep the order of the library. */
export function groupModelsByProvider(rows: readonly ListedModel[]): ModelGroup[] {
  const offered = rows.filter((row) => row.catalogAvailable !== false);
  const groups = Map.groupBy(offered, (row) => plainProvider(providerOf(row)));
  return [...groups].map(([provider, members]) => ({
    provider,
    providerLabel:
      vendorLabelKey(provider) ||
      members[0]?.linkedContextAccount?.label ||
      boxProviderLabel(members[0]) ||
      siteOf(members[0]) ||
      providerLabelKey(provider),
    models: members.map(optionOf),
  }));
}

const providerOf = (row: ListedModel) => row.linkedContextAccount?.provider ?? row.provider;

/** Away from the office nobody knows its name. */
const siteOf = (row?: ListedModel) => row?.boxSource && (row.boxSource.siteName || 'settings.intranet.title');

function optionOf(row: ListedModel): ModelOption {
  const { id, name, model, baseUrl, supportsVision, linkedContextAccount: account, health, healthMessage } = row;
  const { managedSourceUnverified, managedCatalogCurrent, suggestedManagedRecordIds } = row;
  const apiMode = account?.apiMode ?? row.apiMode;
  // The file may have been written by hand.
  const text = (value: unknown) => textOf(value).trim() || undefined;
  return {
    id,
    label: text(name) ?? model,
    provider: providerOf(row),
    model,
    baseUrl,
    ...(apiMode !== undefined && { apiMode }),
    ...(typeof supportsVision === 'boolean' && { supportsVision }),
    boxSite: siteOf(row),
    windowAccountLinked: account !== undefined,
    health,
    healthMessage,
    badge: text(row.badge),
    description: text(row.description),
    promotionText: text(row.promotionText),
    managedSourceUnverified,
    managedCatalogCurrent,
    suggestedManagedRecordIds,
  };
}
