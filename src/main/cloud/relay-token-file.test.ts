/*
 * Puts a cached token file in place and checks two things together: what loadRelayToken returns,
 * and whether the file outlives the call. Encryption is a plain conversion between text and bytes
 * here, so the content can be written as readable JSON.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { provideSecureStorage } from '../accounts/index.ts';
import { openProfile } from './profile.fixture.ts';
import { loadRelayToken, relayTokenFile } from './relay-token-file.ts';

const KEY = { installId: 'here', identityUrl: 'https://id.example' };
const entry = (changes = {}) => JSON.stringify({ ...KEY, token: 'sk-relay', attributed: true, ...changes });

// An entry with another key, or behind a locked keyring, returns early and is kept. An
// unattributed or unparsable one falls through to the deletion.
test.each([
  ['its own', entry(), true, 'sk-relay', 'stays'],
  ['a locked keyring', entry(), false, null, 'stays'],
  ['another installation’s', entry({ installId: 'there' }), true, null, 'stays'],
  ['another service’s', entry({ identityUrl: 'https://other.example' }), true, null, 'stays'],
  ['nobody’s', entry({ attributed: false }), true, null, 'goes'],
  ['a damaged one', '\0\0', true, null, 'goes'],
])('reading the cached token: %s', (_, content, available, token, fate) => {
  using _profile = openProfile();
  provideSecureStorage({
    app: { ready: true },
    secrets: {
      available: () => available,
      encrypt: (text) => Buffer.from(text),
      decrypt: (bytes) => Buffer.from(bytes).toString(),
    },
  });
  // Written directly, because saveRelayToken sets `attributed` to true and could not produce the
  // last two rows.
  writeFileSync(relayTokenFile(), content);
  expect([loadRelayToken(KEY), existsSync(relayTokenFile()) ? 'stays' : 'goes']).toEqual([token, fate]);
});
