import type { DatabaseSync } from 'node:sqlite';
import { isRouteGivenUp } from '../../../../shared/models/given-up-route.ts';
import { isSameEndpoint } from '../../../../shared/models/model-route.ts';
import { fieldsOf, isRecord, jsonOf, textOf } from '../../../../shared/record.ts';
import type { Server } from '../servers.ts';

/**
 * Conversations remember an address, and the engine sends their next prompt there, with a key of the user's. Takes those
 * away at which nothing stands: such a conversation goes on with its agent's model.
 */
export function forgetStrangers(store: DatabaseSync, servers: readonly Server[]): void {
  const has = (table: string, column: string) =>
    store.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column) !== undefined;
  if (has('sessions', 'model_config')) {
    store.function('kept', (said) => keptOf(Buffer.from(said as Uint8Array).toString(), servers));
    store.exec(`UPDATE sessions SET model_config = kept(CAST(model_config AS BLOB))
      WHERE model_config IS NOT NULL AND kept(CAST(model_config AS BLOB)) IS NOT model_config`);
  }
  if (has('desktop_session_model_overrides', 'base_url')) {
    store.function('is_stranger', (provider, baseUrl) =>
      Number(isNoPlaceFor({ provider: String(provider), baseUrl: String(baseUrl ?? '') }, servers)),
    );
    store.exec('DELETE FROM desktop_session_model_overrides WHERE is_stranger(provider, base_url)');
  }
}

/** Under a plain name, as "custom", the engine would bring a general key also to a server here that gets only its own. */
const isNoPlaceFor = (route: { provider: string; baseUrl: string }, servers: readonly Server[]) =>
  isRouteGivenUp(route, servers) ||
  (!route.provider.startsWith('custom:') &&
    servers.some(({ keyless, baseUrl }) => keyless && isSameEndpoint(baseUrl, route.baseUrl)));

/** What belongs to an address that stands beside it. */
const OF_ROUTE = /^(?:provider|model|api_?mode|supports_vision)$/i;

/** All that an engine notes there but such a route. */
function keptOf(said: string, servers: readonly Server[]): string | null {
  const config = jsonOf(said);
  if (!isRecord(config)) return null; // An engine may read more than JSON.
  const isStrangers = (value: object) =>
    routesIn(value, textOf(config.provider)).some((route) => isNoPlaceFor(route, servers));
  if (!isStrangers(config)) return said;
  const kept = Object.entries(config).filter(
    ([name, value]) => !OF_ROUTE.test(name) && !isStrangers({ [name]: value }),
  );
  return JSON.stringify(Object.fromEntries(kept));
}

const isAddress = (name: string, value: unknown): value is string =>
  typeof value === 'string' && value !== '' && (/^(?:base_?url|endpoint)$/i.test(name) || value.includes('://'));

function routesIn(value: unknown, of = ''): { provider: string; baseUrl: string }[] {
  const provider = textOf(fieldsOf(value).provider) || of;
  return Object.entries(Object(value)).flatMap(([name, inner]) => {
    if (isAddress(name, inner)) return [{ provider, baseUrl: inner }];
    return typeof inner === 'object' ? routesIn(inner, provider) : [];
  });
}
