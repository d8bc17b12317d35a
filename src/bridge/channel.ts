import type { Caller } from '../platform/types.ts';

/** One request channel: the page sends `Args` and gets a promise of `Result`. Nothing of it exists at run time but its name. */
export interface Call<Args extends unknown[], Result> {
  readonly kind: 'call';
  readonly types?: (...args: Args) => Result;
}

export function call<Args extends unknown[] = [], Result = void>(): Call<Args, Result> {
  return { kind: 'call' };
}

/** A handler that must know which page is asking, for instance to stream progress back to it. */
export interface FromPage<Args extends unknown[], Result> {
  fromPage(caller: Caller, ...args: Args): Result | Promise<Result>;
}

type Handler<C> =
  C extends Call<infer Args, infer Result>
    ? ((...args: Args) => Result | Promise<Result>) | FromPage<Args, Result>
    : never;

/** What a subsystem hands to the registry for its channel table. A channel that others serve is left out. */
export type Handlers<Table> = { readonly [Channel in keyof Table]?: Handler<Table[Channel]> };

/** Where the engine runs: on this machine, behind an address, or on a host with a login. */
export type Place = 'local' | 'http' | 'ssh';

/** A subsystem's handlers, by where the engine must run for them to be right. A place's own wins over `everywhere`. */
export type Served<Table> = { readonly [Where in Place | 'everywhere']?: Handlers<Table> };
