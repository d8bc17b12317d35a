/*
 * Runs model discovery against a stubbed fetch and a test profile. The cases cover how requests
 * are shared, when a stored key is sent along, and how failures are told to the caller.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { useTestProfile } from '../profile.fixture.ts';
import { createModelDiscovery } from './discovery.ts';

const home = useTestProfile();
afterEach(() => vi.unstubAllGlobals());

function endpoint() {
  // The ids are out of order because the list is expected sorted. The two rows give their window
  // under different field names, and prices of zero make "a" a free model.
  const data = [
    { id: 'b', max_model_len: 2000 },
    { id: 'a', context_length: 1000, pricing: { prompt: '0', completion: '0' } },
  ];
  const fetch = vi.fn(async (_url: string, _init: { headers: Record<string, string> }) => Response.json({ data }));
  vi.stubGlobal('fetch', fetch);
  return fetch;
}

test('one listing answers for the list and for every window', async () => {
  const fetch = endpoint();
  const { discoverProviderModels, getModelContextWindow } = createModelDiscovery();
  // All three questions start before the listing is there and so wait for the same request. "c"
  // isn't in it and gets null.
  const windows = await Promise.all(
    ['a', 'b', 'c'].map((model) => getModelContextWindow('vllm', model, '', 'default')),
  );
  expect(windows).toEqual([1000, 2000, null]);
  const listed = await discoverProviderModels('vllm', '', '', 'default');
  expect(listed).toEqual({ models: ['a', 'b'], freeModels: ['a'], status: 'ok', cached: true });
  expect(fetch).toHaveBeenCalledOnce();
});

// The half-typed host is one letter short of the vendor's, and must not receive the vendor's key.
// The endpoint that was never saved isn't asked either, although a general key and one named
// OTHER_API_KEY are stored.
test.each([
  ['the vendor itself', 'openai', '', 'Bearer sk'],
  ['a half-typed host', 'openai', 'https://api.openai.co', 'not asked'],
  ['a vendor without a key', 'ollama-cloud', '', 'not asked'],
  ['a saved endpoint', 'custom', 'https://llm.acme.example/v1/', 'Bearer acme'],
  ['a named one', 'custom:acme', '', 'Bearer acme'],
  ['an endpoint that was never saved', 'custom', 'https://llm.other.example/v1', 'not asked'],
  ['a server nearby', 'custom', 'http://127.0.0.1:9/v1', 'no key'],
])('a stored key and %s', async (_, provider, baseUrl, sent) => {
  home.write('.env', 'OPENAI_API_KEY=sk\nCUSTOM_API_KEY=general\nOTHER_API_KEY=other\nA_KEY=acme\n');
  home.write(
    'config.yaml',
    'custom_providers: [{name: acme, base_url: "https://llm.acme.example/v1", key_env: A_KEY}]',
  );
  const fetch = endpoint();
  const { status } = await createModelDiscovery().discoverProviderModels(provider, baseUrl, '', 'default');
  const request = fetch.mock.lastCall?.[1];
  // Folds three outcomes into one string: no request, a request without a key, and the header that
  // was sent.
  expect(request ? (request.headers.Authorization ?? 'no key') : 'not asked').toBe(sent);
  expect(status).toBe(request ? 'ok' : 'no-key');
});

// Only a custom endpoint at the bare root gets the hint; with /v1 or a preset provider the field
// is left out.
test.each([
  ['custom', '', true],
  ['custom', '/v1', undefined],
  ['vllm', '', undefined],
])('whether %s at a host with the path "%s" that lists nothing may lack one', async (provider, path, lacksPath) => {
  vi.stubGlobal('fetch', async () => new Response('', { status: 404 }));
  const { discoverProviderModels } = createModelDiscovery();
  const found = await discoverProviderModels(provider, `http://127.0.0.1:9${path}`, '', 'default');
  expect([found.status, found.lacksPath]).toEqual(['error', lacksPath]);
});

// The same 401 means two things: with a key that key was refused, without one it is missing.
test.each([
  [401, 'sk-wrong', 'key-refused'],
  [401, '', 'no-key'],
  [500, 'sk', 'error'],
])('a server that answers %i to the key "%s": %s', async (status, key, told) => {
  vi.stubGlobal('fetch', async () => new Response('{}', { status }));
  const { discoverProviderModels, getModelContextWindow } = createModelDiscovery();
  const asked = ['custom', 'http://127.0.0.1:9/v1', key, 'default'] as const;
  expect(await discoverProviderModels(...asked)).toMatchObject({ models: [], status: told });
  // A refusal is no listing, so there is no window to read from it.
  expect(await getModelContextWindow('vllm', 'a', '', 'default')).toBeNull();
});
