import { type FromPage, type RequestChannel, requestChannels } from '../../bridge/index.ts';
import type { Caller, Requests } from '../../platform/types.ts';
import { FIXED_ANSWERS } from './fixed-answers.ts';

// biome-ignore lint/suspicious/noExplicitAny: each table was typed by its own channels before it came here.
type AnyHandler = ((...args: any[]) => unknown) | FromPage<any[], unknown>;
export type HandlerTable = { readonly [Channel in RequestChannel]?: AnyHandler };

function notAvailable(): never {
  throw new Error('not-available');
}

const fixed = Object.fromEntries(Object.entries(FIXED_ANSWERS).map(([channel, answer]) => [channel, () => answer]));

/** Gives every request channel its one handler; what no subsystem serves yet rejects with "not-available". */
export function registerChannels(requests: Requests, tables: HandlerTable[]): void {
  const handlers: Record<string, AnyHandler> = {};
  for (const [channel, handler] of tables.flatMap((table) => Object.entries(table) as [string, AnyHandler][])) {
    if (handlers[channel]) throw new Error(`Two handlers for '${channel}'`);
    handlers[channel] = handler;
  }
  for (const channel of Object.keys(requestChannels)) {
    const handler = handlers[channel] ?? fixed[channel] ?? notAvailable;
    requests.handle(channel, (from: Caller, ...args) =>
      typeof handler === 'function' ? handler(...args) : handler.fromPage(from, ...args),
    );
  }
}
