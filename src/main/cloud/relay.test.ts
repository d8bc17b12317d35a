/*
 * Tests the factories from which relay.ts and the login flag are built, each with a fresh
 * instance, so that no state passes between tests. The relay flag talks to a real HTTP server on
 * the local machine and caches in a temporary folder. The token factories get functions that read
 * local variables, so assigning to a variable changes what the next call sees.
 */
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { API, createService } from '../../../peers/cloud/service.ts';
import type { RootOwner } from '../roots/index.ts';
import { createGivenRelayTokens } from './given-relay-tokens.ts';
import { createLoginRequired } from './login-required.ts';
import { createRelayFlag } from './relay-flag.ts';
import { createRelayToken, RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';

test('the relay is off only after the service said so, and stays off without it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-relay-'));
  const file = join(folder, 'relay-flag.json');
  const { records: cloud, serve } = createService();
  // A well-formed reply with an unknown value counts as no answer. So does the wrong path below;
  // both times the default 'on' holds and no file is written.
  cloud.relay = 'maybe';
  const server = createServer(serve).listen(0, '127.0.0.1');
  try {
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${API}`;
    const flag = createRelayFlag(() => file);
    expect(await flag.refreshRelayFlag(address)).toBe('on');
    expect(await flag.refreshRelayFlag(`${address}/elsewhere`)).toBe('on');
    expect(existsSync(file)).toBe(false);
    cloud.relay = 'off';
    expect(await flag.refreshRelayFlag(address)).toBe('off');
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ relay: 'off', ts: expect.any(Number) });
    // A second instance has nothing in memory, as after a restart. With no answer from the
    // address, 'off' can only come from the file.
    const nextRun = createRelayFlag(() => file);
    expect(await nextRun.refreshRelayFlag('http://127.0.0.1:1')).toBe('off');
    // The comparison is exact, so capitals don't switch the relay off. It takes another new
    // instance, because one that has answered keeps its flag in memory and doesn't read the file
    // again.
    writeFileSync(file, '{"relay":"OFF"}');
    expect(createRelayFlag(() => file).relayFlagIsOff()).toBe(false);
  } finally {
    server.close();
    rmSync(folder, { recursive: true });
  }
});

test('an organisation’s root takes an organisation’s token only', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Without an owner any token is accepted; it is only trimmed.
  let owner: RootOwner = null;
  const token = createRelayToken(() => owner);
  token.setRelayToken(' sk-personal ');
  expect(token.getRelayToken()).toBe('sk-personal');

  owner = { v: 2, kind: 'org', accountId: '7', orgId: '3', claimedAt: '' };
  // A refused token doesn't clear the one before it: the check is made on writing, and the stored
  // value stays as it was.
  token.setRelayToken('sk-other');
  expect(token.getRelayToken()).toBe('sk-personal');
  expect(warn.mock.calls).toEqual([['[org-runtime] rejected non-organization credential write']]);
  warn.mockRestore();
  // The placeholder lacks the organisation's prefix but is let through by name. The token after it
  // is trimmed before its prefix is compared, so the spaces do no harm.
  token.setRelayToken(RELAY_TOKEN_PLACEHOLDER);
  token.setRelayToken(' qv-org-rt1-abc ');
  expect(token.getRelayToken()).toBe('qv-org-rt1-abc');
  token.forgetRelayToken();
  expect(token.relayTokenToGive()).toBe(RELAY_TOKEN_PLACEHOLDER);
});

test('a gateway is started anew when its relay token is no longer the present one', () => {
  let [off, token] = [false, RELAY_TOKEN_PLACEHOLDER];
  const given = createGivenRelayTokens({ relayFlagIsOff: () => off, relayTokenToGive: () => token });
  // Null records a gateway that was started without a relay token, which differs from having no
  // record at all, as for 'never'. Neither becomes stale when the token changes.
  given.recordGivenRelayToken('direct', null);
  given.recordGivenRelayToken('managed', RELAY_TOKEN_PLACEHOLDER);
  const stale = () => ['direct', 'managed', 'never'].map(given.gatewayNeedsRelayRestart);
  expect(stale()).toEqual([false, false, false]);
  // 'managed' was given the placeholder and would now get 'sk-customer', so it alone needs a
  // restart. Switching the relay off doesn't lift that; forgetting the record does.
  token = 'sk-customer';
  expect(stale()).toEqual([false, true, false]);
  off = true;
  expect(stale()).toEqual([false, true, false]);
  given.forgetGivenRelayToken('managed');
  expect(stale()).toEqual([false, false, false]);
});

test('the page hears of a needed login once, and no longer after it left', () => {
  const { setManagedLoginRequired, onManagedLoginRequiredChange } = createLoginRequired();
  const heard = vi.fn();
  const leave = onManagedLoginRequiredChange(heard);
  setManagedLoginRequired(true);
  // Setting the same value again is no change and isn't passed on. The change to false comes after
  // leaving, so a single call remains.
  setManagedLoginRequired(true);
  leave();
  setManagedLoginRequired(false);
  expect(heard.mock.calls).toEqual([[true]]);
});
