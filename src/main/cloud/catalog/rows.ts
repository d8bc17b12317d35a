import { managedProviderSlot } from '../../../shared/models/managed-route.ts';
import { normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import { isVendorsServer } from '../../../shared/models/provider-keys.ts';
import { isProvidersAddress } from '../../../shared/models/providers.ts';
import type { CatalogEntry } from '../../model-library/index.ts';
import type { CatalogModel } from './document.ts';

export interface NamedModel {
  provider: string;
  model: string;
}

/** The only element; nothing for none and for several, since a choice between equals would be a guess. */
export const single = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined);

const isAtRelay = (row: CatalogModel, relay: string) =>
  normalizeModelBaseUrl(row.baseUrl || relay) === normalizeModelBaseUrl(relay);

export function isSameManagedModel(one: NamedModel, other: NamedModel): boolean {
  const slot = managedProviderSlot(one.provider);
  return slot !== undefined && slot === managedProviderSlot(other.provider) && one.model === other.model;
}

/** What the catalog says of a model at the relay, withdrawn or not. */
export const rowsAbout = (named: NamedModel, models: readonly CatalogModel[], relay: string) =>
  models.filter((row) => isSameManagedModel(row, named) && isAtRelay(row, relay));

/** For looking up many: which row the relay serves a model by. */
export function servingRows(models: readonly CatalogModel[], relay: string) {
  const keyOf = ({ provider, model }: NamedModel) => JSON.stringify([managedProviderSlot(provider), model]);
  const served = models.filter((row) => !row.disabled && managedProviderSlot(row.provider) && isAtRelay(row, relay));
  const rows = new Map(served.reverse().map((row) => [keyOf(row), row])); // the first of several counts
  return (named: NamedModel) => rows.get(keyOf(named));
}

/** Anywhere else the row would carry a key of the user's to whoever listens there. */
const isWhereItBelongs = (row: CatalogModel, relay: string) =>
  isAtRelay(row, relay) || isVendorsServer(row.baseUrl, row.provider) || isProvidersAddress(row.provider, row.baseUrl);

/** The saved models that the catalog's rows stand for. */
export function libraryEntriesOf(models: readonly CatalogModel[], relay: string): CatalogEntry[] {
  return models
    .filter((row) => !row.disabled && isWhereItBelongs(row, relay))
    .map((row) => {
      const { name, provider, model, badge, description, promotionText } = row;
      const slot = managedProviderSlot(provider);
      // The shipped rows name no address. A twin that named the relay would leave neither of them provable.
      const baseUrl = slot && isAtRelay(row, relay) ? { deepseek: '', zai: row.baseUrl || relay }[slot] : row.baseUrl;
      const supportsVision = row.supportsVision === true;
      const managedEndpoint = slot && relay;
      return { name, provider, model, baseUrl, supportsVision, badge, description, promotionText, managedEndpoint };
    });
}
