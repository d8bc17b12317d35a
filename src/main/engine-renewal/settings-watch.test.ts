import { expect, test } from 'vitest';
import type { GivenSettings } from '../cloud/index.ts';
import { createSettingsWatch } from './settings-watch.ts';

const BOTH = ['server', 'gateway'];
const FIRST: GivenSettings = { keys: 'k', messengers: 'm', proxy: 'p', secrets: { A: 'a' } };

/** A server and a gateway that were started with `FIRST`, and go on with `now` once they are renewed. */
function watch(fails = false) {
  const state = { now: FIRST as Partial<GivenSettings>, server: FIRST, gateway: FIRST as GivenSettings | undefined };
  const renewed: string[] = [];
  const renew = (process: 'server' | 'gateway') => async () => {
    renewed.push(process);
    if (!fails) state[process] = { ...FIRST, ...state.now };
  };
  const followSettings = createSettingsWatch({
    servers: () => [{ profile: 'work', settings: state.server }],
    gateways: () => [{ profile: 'work', settings: state.gateway }],
    settingsNow: () => state.now,
    renewServers: renew('server'),
    renewGateway: renew('gateway'),
  });
  return { state, renewed, followSettings };
}

test.each<[string, Partial<GivenSettings>, string[]]>([
  ['nothing', FIRST, []],
  ['a key', { ...FIRST, keys: 'new' }, BOTH],
  ["a messenger's key", { ...FIRST, messengers: 'new' }, ['gateway']],
  ['the proxy', { ...FIRST, proxy: 'new' }, BOTH],
  ['what the open vault gives', { ...FIRST, secrets: { A: 'a', B: 'b' } }, BOTH],
  ['a value that the vault makes anew each time', { ...FIRST, secrets: { A: 'new' } }, []],
  ['whatever a locked vault hides', { keys: 'k', messengers: 'm', proxy: 'p' }, []],
  ['a file that can’t be read', {}, []],
])('once %s has changed, it renews, and never again for the same', async (_, now, expected) => {
  const { state, renewed, followSettings } = watch();
  Object.assign(state, { now });
  for (let look = 0; look < 3; look += 1) await followSettings();
  expect(renewed).toEqual(expected);
});

test('in between only the proxy counts; a renewal that fails is repeated when the user asks', async () => {
  const { state, renewed, followSettings } = watch(true);
  state.now = { ...FIRST, keys: 'new' };
  await followSettings({ only: 'proxy' });
  expect(renewed).toEqual([]);
  for (let look = 0; look < 3; look += 1) await followSettings();
  expect(renewed).toEqual(BOTH);
  await followSettings({ asked: 'work' });
  expect(renewed).toEqual([...BOTH, ...BOTH]);
});

test('a gateway that tells nothing of its settings is left alone, and the user may ask for new values', async () => {
  const { state, renewed, followSettings } = watch();
  state.gateway = undefined;
  state.now = { ...FIRST, messengers: 'new' };
  await followSettings();
  expect(renewed).toEqual([]);
  state.now = { ...FIRST, secrets: { A: 'new' } };
  await followSettings({ asked: 'work' });
  expect(renewed).toEqual(['server']);
});

test('a laptop that is carried between the office and its home is followed each day', async () => {
  const { state, renewed, followSettings } = watch();
  for (let day = 1; day <= 2; day += 1) {
    state.now = { ...FIRST, proxy: 'office' };
    await followSettings({ only: 'proxy' });
    state.now = FIRST;
    Object.assign(state, { server: FIRST, gateway: FIRST }); // the evening's processes were started at home
    await followSettings({ only: 'proxy' });
  }
  expect(renewed).toEqual([...BOTH, ...BOTH]);
});
