/*
 * Pins which variable holds the key for an address, and which addresses may get a vendor's key.
 * The cases sit at the borders where a lookalike host must not count as the vendor.
 */
import { expect, test } from 'vitest';
import {
  customProviderEnvKey,
  envKeyForCustomProvider,
  expectedEnvKeyForUrl,
  hostDerivedEnvKeyForUrl,
  isLocalBaseUrl,
  isVendorsServer,
  personalEnvKeyForUrl,
} from './provider-keys.ts';

// A domain matches as the whole host or after a dot, so `notgroq.com` fails although it ends in
// `groq.com`.
test.each([
  ['https://api.groq.com/openai/v1', 'GROQ_API_KEY'],
  ['https://groq.com.evil.example/v1', 'CUSTOM_API_KEY'],
  ['https://notgroq.com/v1', 'CUSTOM_API_KEY'],
  ['https://api.minimax.com/v1', 'MINIMAX_API_KEY'],
  ['https://api.minimaxi.io/v1', 'MINIMAX_CN_API_KEY'],
  ['no address', 'CUSTOM_API_KEY'],
])('the key of a known host: %s', (url, key) => {
  expect(expectedEnvKeyForUrl(url)).toBe(key);
});

// Leading `api` and `www` labels go first, then the second label from the end names the key.
// `api.com` has only `com` left, so nothing is made; `api.openai.example` would give a known
// vendor's key, so it is refused.
test.each([
  ['https://api.my-llm.ai/v1', 'MY_LLM_API_KEY'],
  ['https://www.api.acme.example', 'ACME_API_KEY'],
  ['https://openai.azure.example', 'AZURE_API_KEY'],
  ['https://api.openai.example', undefined],
  ['https://api.anthropic.xyz', undefined],
  ['https://tavily.example', undefined],
  ['https://api.com', undefined],
  ['http://10.0.0.7:8000', undefined],
  ['http://[::1]:8000', undefined],
  ['http://localhost:8000', undefined],
])('the key made from a host: %s', (url, key) => {
  expect(hostDerivedEnvKeyForUrl(url)).toBe(key);
});

test('a provider that only its name tells apart gets a key of its own', () => {
  expect(envKeyForCustomProvider('My Box', 'http://10.0.0.7')).toBe('CUSTOM_PROVIDER_MY_BOX_KEY');
  expect(envKeyForCustomProvider(' ', 'http://10.0.0.7')).toBe('CUSTOM_API_KEY');
  // Were such letters written as underscores, both two-letter names would share one key.
  expect(customProviderEnvKey('模型')).not.toBe(customProviderEnvKey('盒子'));
});

test.each([
  ['https://api.deepseek.com/v1', 'QUORVEL_BYOK_DEEPSEEK_API_KEY'],
  ['https://open.bigmodel.cn/api/paas/v4', 'QUORVEL_BYOK_GLM_API_KEY'],
  ['https://api.groq.com/openai/v1', 'GROQ_API_KEY'],
  ['https://llm.maker.com.invalid/v1', 'CUSTOM_PROVIDER_X_KEY'],
])("the user's own key stays apart from the managed one, and each server's from the others': %s", (url, key) => {
  expect(personalEnvKeyForUrl('x', url)).toBe(key);
});

// Of the 172 range only 16 to 31 is private, hence the pair 172.31 and 172.32.
test.each([
  ['http://localhost:11434/v1', true],
  ['HTTPS://172.31.0.1', true],
  ['http://[::1]:1234', true],
  ['http://172.32.0.1', false],
  ['http://10.evil.example', false],
  ['http://localhost.evil.example', false],
  ['ftp://localhost', false],
  ['', false],
])('whether an endpoint is local: %s', (url, local) => {
  expect(isLocalBaseUrl(url)).toBe(local);
});

// Text before an `@` is a user name, so the host there is `keys.example`; with a backslash the
// address isn't parsed at all.
test.each([
  ['https://api.openai.com/v1', true],
  ['https://integrate.api.nvidia.com/v1', true],
  ['http://api.openai.com/v1', false],
  ['https://api.openai.com.keys.example/v1', false],
  ['https://api.openai.com@keys.example/v1', false],
  ['https://api.openai.com\\@keys.example/v1', false],
  ['https://api.anthropic.xyz/v1', false],
  ['http://localhost:1234/v1', false],
])('whether a known vendor serves %s', (address, expected) => {
  expect(isVendorsServer(address)).toBe(expected);
});
