/*
 * Leads a message from the page to the function registered for its channel. Calls, sends and ports
 * have a map each, so one name can serve once in each of them. The main process fills the maps
 * through `requests`, and a page's document looks them up as messages arrive.
 */
import type { Caller, Port, Requests } from '../types.ts';

// biome-ignore lint/suspicious/noExplicitAny: as in Requests.
type Values = any[];

/** Who answers which channel. */
export interface Registry {
  requests: Requests;
  call(channel: string, from: Caller, values: Values): Promise<unknown>;
  send(channel: string, from: Caller, values: Values): void;
  /** False when nobody takes ports on that channel. */
  open(channel: string, from: Caller, port: Port, values: Values): boolean;
}

export function createRegistry(): Registry {
  const calls = new Map<string, (from: Caller, ...values: Values) => unknown>();
  const sends = new Map<string, (from: Caller, ...values: Values) => void>();
  const ports = new Map<string, (from: Caller, port: Port, ...values: Values) => void>();

  function add<F>(receivers: Map<string, F>, channel: string, receiver: F): void {
    // A second receiver throws instead of silently replacing the first.
    if (receivers.has(channel)) throw new Error(`'${channel}' has a handler already`);
    receivers.set(channel, receiver);
  }

  return {
    requests: {
      handle: (channel, answer) => add(calls, channel, answer),
      listen: (channel, receive) => add(sends, channel, receive),
      openPort: (channel, receive) => add(ports, channel, receive),
    },
    // Being async, it turns a missing handler or a throwing one into a rejection, which the
    // document answers as a failure.
    async call(channel, from, values) {
      const handler = calls.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(from, ...values);
    },
    // Without a listener the message is dropped.
    send: (channel, from, values) => sends.get(channel)?.(from, ...values),
    open(channel, from, port, values) {
      const receive = ports.get(channel);
      receive?.(from, port, ...values);
      return receive !== undefined;
    },
  };
}
