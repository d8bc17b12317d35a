/*
 * Checks who pays for chat and when the page asks for a login. The answers combine the route of
 * the opened profile with state that relay.ts, the session and the login flag keep outside it, so
 * the tests set and clear that state by hand. Within one test, a profile opened later is the one
 * the next question is about.
 */
import { afterEach, expect, test } from 'vitest';
import { clearSession, provideSecureStorage, saveSessionForAccount } from '../accounts/index.ts';
import { relayHandlers } from './handlers.ts';
import { setManagedLoginRequired } from './login-required.ts';
import { openProfile } from './profile.fixture.ts';
import { forgetGivenRelayToken, forgetRelayToken, recordGivenRelayToken, setRelayToken } from './relay.ts';
import { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
import { gatewayRelayBillingActive, relayManagedLoginRequired } from './relay-use.ts';

// Both are kept in memory by relay.ts; a token or record left over would decide the next test's
// answer.
afterEach(() => {
  forgetRelayToken();
  forgetGivenRelayToken('default');
});

test('chat is paid through the relay only with a token that somebody pays for', () => {
  using _managed = openProfile();
  expect(gatewayRelayBillingActive()).toBe(false);
  setRelayToken('sk-customer');
  expect(gatewayRelayBillingActive()).toBe(true);
  // As soon as a record exists it decides instead of the present token. That is why null gives
  // false here although 'sk-customer' is still set.
  for (const [key, paid] of [
    [null, false],
    [RELAY_TOKEN_PLACEHOLDER, false],
    ['sk-customer', true],
  ] as const) {
    recordGivenRelayToken('default', key);
    expect(gatewayRelayBillingActive()).toBe(paid);
  }
  // A paid token isn't enough: this provider has no managed slot, so the route doesn't lead to the
  // relay.
  using _direct = openProfile({ model: { provider: 'openai' } });
  expect(gatewayRelayBillingActive()).toBe(false);
});

test('the page asks for a login where the relay would carry the chat for nobody', () => {
  const secrets = { available: () => true, encrypt: (text: string) => Buffer.from(text), decrypt: String };
  provideSecureStorage({ app: { ready: true }, secrets });
  using _managed = openProfile();
  expect(relayManagedLoginRequired()).toBe(true);
  saveSessionForAccount('tok', '7');
  expect(relayManagedLoginRequired()).toBe(false);
  // The flag is asked before the session, so it demands a login even from somebody who has one.
  setManagedLoginRequired(true);
  expect(relayManagedLoginRequired()).toBe(true);
  setManagedLoginRequired(false);
  // Flag and session are both gone again, the state that gave true at the start; only the
  // distribution differs now.
  clearSession();
  using _offline = openProfile({ distribution: 'offline' });
  expect(relayManagedLoginRequired()).toBe(false);
});

test('a billing question that can’t be answered is answered with no', () => {
  // This mode makes reading the route throw. For billing that counts as a direct route, although
  // modelRouteUsesManagedRelay would call it managed.
  using _profile = openProfile({ model: { api_mode: 'telepathy' } });
  const answer = relayHandlers['relay-billing-active'];
  expect(typeof answer === 'function' && answer()).toBe(false);
});
