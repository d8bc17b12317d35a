import { fieldsOf, textOf } from '../../../shared/record.ts';
import { listProfileNames, providerAccounts, readConfigDocument } from '../../engine-files/index.ts';
import { readModels } from '../../model-library/index.ts';

/** Where a model or a provider stands. */
export interface Server {
  baseUrl: string;
  /** It gets its own key or none. */
  keyless?: true;
}

export const serversOf = (config: Readonly<Record<string, unknown>>): Server[] =>
  [fieldsOf(config.model), ...providerAccounts(config).map(({ fields }) => fields)].map((fields) => ({
    baseUrl: [fields.base_url, fields.url, fields.api].map(textOf).find(Boolean) ?? '',
  }));

/** All that the user has set up here, for whichever agent. */
export async function serversHere(): Promise<Server[]> {
  const ofProfile = (name: string) => {
    try {
      return serversOf(readConfigDocument(name));
    } catch {
      return []; // An import may be what mends it.
    }
  };
  return [...readModels(), ...(await listProfileNames()).flatMap(ofProfile)];
}
