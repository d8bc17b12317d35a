import { afterEach, expect, test } from 'vitest';
import { clearSession, provideSecureStorage, saveSessionForAccount } from '../accounts/index.ts';
import { RELAY_FAILCLOSED_KEY } from './customer-token.ts';
import { relayHandlers } from './handlers.ts';
import { setManagedLoginRequired } from './login-required.ts';
import { openProfile } from './profile.fixture.ts';
import {
  clearCustomerToken,
  clearGatewayRelayInjection,
  recordGatewayRelayInjection,
  setCustomerToken,
} from './relay.ts';
import { gatewayRelayBillingActive, relayManagedLoginRequired } from './relay-use.ts';

afterEach(() => {
  clearCustomerToken();
  clearGatewayRelayInjection('default');
});

test('chat is paid through the relay only with a credential that somebody pays for', () => {
  using _managed = openProfile();
  expect(gatewayRelayBillingActive()).toBe(false);
  setCustomerToken('sk-customer');
  expect(gatewayRelayBillingActive()).toBe(true);
  for (const [key, paid] of [
    [null, false],
    [RELAY_FAILCLOSED_KEY, false],
    ['sk-customer', true],
  ] as const) {
    recordGatewayRelayInjection('default', key);
    expect(gatewayRelayBillingActive()).toBe(paid);
  }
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
  setManagedLoginRequired(true);
  expect(relayManagedLoginRequired()).toBe(true);
  setManagedLoginRequired(false);
  clearSession();
  using _offline = openProfile({ distribution: 'offline' });
  expect(relayManagedLoginRequired()).toBe(false);
});

test('a billing question that can’t be answered is answered with no', () => {
  using _profile = openProfile({ model: { api_mode: 'telepathy' } });
  const answer = relayHandlers['relay-billing-active'];
  expect(typeof answer === 'function' && answer()).toBe(false);
});
