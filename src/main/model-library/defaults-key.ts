import { fieldsOf, textOf } from '../../shared/record.ts';
import { managedProviderKeys } from '../box-manifest/index.ts';
import { editConfig, isAt, isPlainHttpUrl, keepKeyWithServer, nameForServer, readEnv } from '../engine-files/index.ts';

/**
 * A key beside the default goes with it. Its server keeps it under a name of its own, which it is given if need be; a key
 * that stands in `.env` too isn't lost.
 */
export function keepDefaultsKey(profile: string, profiles: readonly string[]): void {
  const env = Object.values(readEnv(profile));
  editConfig(profile, (config) => {
    keepKeyWithServer(config);
    const { provider, default: model, base_url, api_key } = fieldsOf(config.get('model'));
    const [rows, baseUrl] = [config.get('custom_providers') ?? [], textOf(base_url)];
    const isPlain = textOf(provider).trim() === 'custom' && isPlainHttpUrl(baseUrl);
    const isLost = api_key && !env.includes(String(api_key));
    if (!isLost || !model || !isPlain || !Array.isArray(rows) || rows.some((row) => isAt(row, baseUrl))) return;
    const name = nameForServer(baseUrl, { profiles, taken: profiles.flatMap(managedProviderKeys), profile });
    // The whole list, for it may be an alias of something that stands elsewhere.
    config.set(['custom_providers'], [...rows, { name, base_url: baseUrl, model, api_key }]);
    config.set(['model', 'provider'], `custom:${name}`);
    config.set(['model', 'api_key'], undefined);
  });
}
