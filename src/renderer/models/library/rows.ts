import { isSameModelAndEndpoint, type ModelRoute } from '../../../shared/models/model-route.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { modelConfigBaseUrlForProvider, plainProvider } from '../../providers/index.ts';

export interface RowGroup {
  id: string;
  /** Its rows are published by a box. */
  managed: boolean;
  source: ListedModel['boxSource'];
  rows: ListedModel[];
}

/** Whether the route is this row's. A row without an address is at its provider's, wherever that is. */
export function isRowOf(row: ModelRoute, route: ModelRoute): boolean {
  return isSameModelAndEndpoint({ ...row, baseUrl: row.baseUrl || route.baseUrl }, route);
}

/** The address under which a row becomes the default. Boxes and the relay serve known vendors at their own. */
export function routeAddressOf(row: Pick<ListedModel, 'provider' | 'baseUrl' | 'boxReadOnly' | 'managedEndpoint'>) {
  const keepsAddress = row.boxReadOnly || row.managedEndpoint;
  return keepsAddress ? row.baseUrl : modelConfigBaseUrlForProvider(row.provider, row.baseUrl);
}

/** The managed catalog brings such a row back when it is deleted, and gives it its own word on images again. */
export const isKeptByCatalog = ({ managedCatalogCurrent, apiMode }: ListedModel): boolean =>
  managedCatalogCurrent === true && apiMode === undefined;

/** The row's name and route are the catalog's too. With a key of their own the user may change these. */
export const isNamedByCatalog = ({ catalogAvailable }: ListedModel): boolean => catalogAvailable === true;

export function providerCounts(rows: readonly ListedModel[]): [provider: string, count: number][] {
  return [...Map.groupBy(rows, ({ provider }) => plainProvider(provider))]
    .map(([provider, own]): [string, number] => [provider, own.length])
    .sort(([one], [other]) => one.localeCompare(other));
}

export function filterRows(rows: readonly ListedModel[], search: string, provider?: string): ListedModel[] {
  const wanted = search.toLowerCase();
  return rows.filter(
    (row) =>
      (provider === undefined || plainProvider(row.provider) === provider) &&
      [row.name, row.model, row.provider].some((text) => text.toLowerCase().includes(wanted)),
  );
}

/** One group for each box and one for all other rows, in the order in which they first occur. */
export function groupRows(rows: readonly ListedModel[]): RowGroup[] {
  const idOf = ({ boxReadOnly, boxSource }: ListedModel) =>
    boxReadOnly ? `device:${boxSource?.serialNumber ?? 'unknown'}` : 'other';
  return [...Map.groupBy(rows, idOf)].map(([id, own]) => {
    const { boxSource: source } = own.find((row) => row.boxSource?.siteName) ?? own[0] ?? {};
    return { id, managed: id !== 'other', source, rows: own };
  });
}
