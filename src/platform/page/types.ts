import type { Off, Port } from '../types.ts';

/** The page's end of the wire to the main process. The bridge builds its objects on it; the page never sees it. */
export interface Page {
  readonly args: Record<string, string | boolean>;
  readonly platform: string;
  // biome-ignore lint/suspicious/noExplicitAny: the channel table gives the types; this is the wire below it.
  call(channel: string, ...values: unknown[]): Promise<any>;
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (...values: unknown[]) => void): Off;
  openPort(channel: string, ...values: unknown[]): Port;
  /** The path of a dropped or picked file; '' for one that has none. */
  pathOf(file: File): Promise<string>;
}
