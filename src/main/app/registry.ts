import { type FromPage, type Place, type RequestChannel, requestChannels } from '../../bridge/index.ts';
import type { Caller, Requests } from '../../platform/types.ts';

// biome-ignore lint/suspicious/noExplicitAny: each table was typed by its own channels before it came here.
type AnyHandler = ((...args: any[]) => unknown) | FromPage<any[], unknown>;
type Where = Place | 'everywhere';
export type ServedChannels = { readonly [At in Where]?: { readonly [Channel in RequestChannel]?: AnyHandler } };

function notAvailable(): never {
  throw new Error('not-available');
}

/**
 * Answers each request by the handler for the place where the engine runs at that moment. What nobody serves there
 * rejects with "not-available": acting on this machine instead would only look like success.
 */
export function registerChannels(
  requests: Pick<Requests, 'handle'>,
  enginePlace: () => Place,
  subsystems: ServedChannels[],
): void {
  const handlers = new Map<string, Partial<Record<Where, AnyHandler>>>();
  for (const [where, table] of subsystems.flatMap((served) => Object.entries(served))) {
    for (const [channel, handler] of Object.entries(table)) {
      const known = handlers.get(channel) ?? {};
      if (where in known) throw new Error(`Two handlers for '${channel}' (${where})`);
      handlers.set(channel, { ...known, [where]: handler });
    }
  }
  for (const channel of Object.keys(requestChannels)) {
    const { everywhere = notAvailable, ...byPlace } = handlers.get(channel) ?? {};
    // The others must answer also while the connection settings can't be read.
    const dependsOnPlace = Object.keys(byPlace).length > 0;
    requests.handle(channel, (from: Caller, ...args) => {
      const handler = (dependsOnPlace && byPlace[enginePlace()]) || everywhere;
      return typeof handler === 'function' ? handler(...args) : handler.fromPage(from, ...args);
    });
  }
}
