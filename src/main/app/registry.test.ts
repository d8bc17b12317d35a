/*
 * Checks which handler answers a channel at a given place. `register` collects what
 * `registerChannels` hands to `handle` in a map, and the function it returns sets the place and
 * then calls the handler directly, so results and errors arrive synchronously.
 */
import { expect, test } from 'vitest';
import type { Place } from '../../bridge/index.ts';
import type { Caller, Requests } from '../../platform/types.ts';
import { registerChannels, type ServedChannels } from './registry.ts';

function register(subsystems: ServedChannels[]) {
  const handlers = new Map<string, Parameters<Requests['handle']>[1]>();
  // The registry reads this through a function at each request, so a change of place needs no new
  // registration.
  let now: Place = 'local';
  registerChannels({ handle: (channel, handler) => void handlers.set(channel, handler) }, () => now, subsystems);
  return (channel: string, place: Place) => {
    now = place;
    return handlers.get(channel)?.({} as Caller);
  };
}

test('the place of the moment chooses the handler, and one without a handler refuses', () => {
  const ask = register([
    { local: { 'get-env': () => 'here' }, everywhere: { 'read-logs': () => 'anywhere' } },
    { ssh: { 'get-env': () => 'there', 'read-logs': () => 'there' } },
  ]);
  expect([ask('get-env', 'local'), ask('get-env', 'ssh')]).toEqual(['here', 'there']);
  // 'http' has no entry of its own and falls back to `everywhere`; for 'ssh' its own entry wins
  // over that.
  expect([ask('read-logs', 'http'), ask('read-logs', 'ssh')]).toEqual(['anywhere', 'there']);
  expect(() => ask('get-env', 'http')).toThrow('not-available');
});

test('two handlers for one place are a mistake', () => {
  const served = { local: { 'get-env': () => '' } };
  expect(() => register([served, served])).toThrow('Two handlers');
});
