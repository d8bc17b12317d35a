import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import type { RuntimeCredentialIdentity } from '../cloud/index.ts';
import { getConfigValue, readConfigDocument, readEnv } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { ensureApiServerConfig } from './api-server-setup.ts';
import { buildGatewayEnv, buildGatewayEnvSnapshot, gatewayIdentityEnvironment } from './environment.ts';
import { planAgainstLiveIdentity, planGatewaySpawnIdentityChange } from './identity-change.ts';
import { requireInstalledOrgGatewayCapability } from './org-capability.ts';
import { getExistingProfilePort, getProfilePort } from './ports.ts';
import { runtimeRouteOwnershipEvidence } from './route-ownership.ts';

const home = useTestHome();
const apiPort = (port: number) => `platforms:\n  api_server:\n    extra:\n      port: ${port}\n`;

describe('what a gateway gets', () => {
  test('the profile’s own settings beat everything but the managed ones and those of the API, and empty ones count for nothing', () => {
    vi.stubEnv('MISTRAL_API_KEY', 'from-the-shell');
    vi.stubEnv('GROQ_API_KEY', 'from-the-shell');
    const api = 'API_SERVER_ENABLED=false\nAPI_SERVER_PORT=9000\nAPI_SERVER_KEY=k1\n';
    home.write('.env', `${api}MISTRAL_API_KEY=from-the-profile\nGROQ_API_KEY=\n`);
    expect(buildGatewayEnv('default')).toMatchObject({
      API_SERVER_ENABLED: 'true',
      API_SERVER_PORT: '8642',
      API_SERVER_KEY: 'k1',
      MISTRAL_API_KEY: 'from-the-profile',
      GROQ_API_KEY: 'from-the-shell',
      OSTREL_HOME: home.path(),
      OSTREL_MODELS_DEV_CACHE_TTL: '2592000',
      PYTHONUTF8: '1',
      QUORVEL_DESKTOP_STT_MODE: 'sensevoice',
    });
  });

  test('a key, so that its API is never open to everybody', () => {
    const { API_SERVER_KEY } = buildGatewayEnv('default');
    expect(API_SERVER_KEY).toMatch(/^desk-[a-f0-9-]{36}$/);
    expect(readEnv().API_SERVER_KEY).toBe(API_SERVER_KEY);
  });

  test('the same key every time, also where the `.env` takes none', () => {
    home.write('.env', 'MISTRAL_API_KEY=k\n');
    chmodSync(home.path('.env'), 0o400);
    const { API_SERVER_KEY } = buildGatewayEnv('default');
    expect(API_SERVER_KEY).toMatch(/^desk-/);
    expect(buildGatewayEnv('default').API_SERVER_KEY).toBe(API_SERVER_KEY);
    expect(home.read('.env')).toBe('MISTRAL_API_KEY=k\n');
  });

  test('the identity foreseen for a route is the one that a gateway is then started with', () => {
    home.write('.env', 'API_SERVER_KEY=k1\nMISTRAL_API_KEY=m\n');
    expect(gatewayIdentityEnvironment('default').runtimeIdentity).toEqual(
      buildGatewayEnvSnapshot('default').runtimeIdentity,
    );
    const route = { provider: 'mistral', model: 'm1', baseUrl: 'https://api.mistral.example/v1' };
    expect(planGatewaySpawnIdentityChange('default', route, { ...route, model: 'm2' }).changed).toBe(false);
    expect(planGatewaySpawnIdentityChange('default', route, { ...route, provider: 'groq' }).reasons).toEqual([
      'provider-route',
    ]);
  });
});

describe('the API server in config.yaml', () => {
  test('joins the platforms that the user has set up', () => {
    home.write('config.yaml', 'platforms:\n  telegram:\n    enabled: true # mine\nmodel: {}\n');
    ensureApiServerConfig();
    expect(home.read('config.yaml')).toContain('enabled: true # mine\n');
    const api_server = { enabled: true, extra: { port: 8642, host: '127.0.0.1' } };
    expect(readConfigDocument()).toEqual({ platforms: { telegram: { enabled: true }, api_server }, model: {} });
  });

  test.each(['# no API_SERVER here\n', 'platforms: [\n'])('stays out of %j', (text) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    home.write('config.yaml', text);
    ensureApiServerConfig();
    expect(home.read('config.yaml')).toBe(text);
  });
});

describe('ports', () => {
  test('a profile leaves the port that another one has', () => {
    home.write('profiles/a/config.yaml', apiPort(8700));
    home.write('profiles/b/config.yaml', apiPort(8700));
    home.write('profiles/c/config.yaml', apiPort(8642));
    home.write('profiles/d/config.yaml', '');
    expect([getProfilePort(), getProfilePort('a'), getProfilePort('b')]).toEqual([8642, 8643, 8700]);
    expect(getProfilePort('c')).toBe(8644);
    expect(getConfigValue('platforms.api_server.extra.port', 'c')).toBe('8644');
    expect(getProfilePort('d')).toBe(8645);
    expect(() => getExistingProfilePort('d')).toThrow('gateway-port-unavailable');
  });

  test('a full range leaves the default port, which the environment may move', () => {
    vi.stubEnv('OSTREL_DESKTOP_DEFAULT_API_PORT', '9100');
    vi.stubEnv('OSTREL_DESKTOP_PORT_RANGE_END', '1');
    home.write('profiles/a/config.yaml', apiPort(9101));
    home.write('profiles/b/config.yaml', '');
    expect([getProfilePort('default'), getProfilePort('b')]).toEqual([9100, 9100]);
  });
});

const direct: RuntimeCredentialIdentity = {
  kind: 'direct',
  profile: 'default',
  provider: 'mistral',
  endpoint: '',
  apiMode: '',
  credentialEntries: [['MISTRAL_API_KEY', 'secret-1']],
};
const managed: RuntimeCredentialIdentity = {
  kind: 'quorvel-managed',
  profile: 'default',
  endpointDigest: 'e',
  accountFingerprint: 'a',
  injectedEnvFingerprint: 'i',
  capabilitySetId: 'set',
  capabilitySetVersion: 1,
  slots: ['deepseek', 'zai'],
};

test.each([
  ['the same', direct, { ...direct }, []],
  ['another key', direct, { ...direct, credentialEntries: [['MISTRAL_API_KEY', 'secret-2']] }, ['credential-value']],
  ['another profile and mode', direct, { ...direct, profile: 'b', apiMode: 'x' }, ['profile', 'api-mode']],
  ['slots in another order', managed, { ...managed, slots: ['zai', 'deepseek'] }, ['managed-capability-slots']],
  ['another account', managed, { ...managed, accountFingerprint: 'b' }, ['managed-account']],
  ['direct for managed', managed, direct, ['managed-direct']],
  ['nothing for managed', managed, undefined, ['managed-capability-legacy']],
  ['nothing for direct', direct, { kind: 'other' }, ['credential-value']],
])('credentials of a running engine: %s', (_, expected, observed, reasons) => {
  expect(planAgainstLiveIdentity(expected, observed)).toEqual({ changed: reasons.length > 0, reasons });
});

describe('whether the engine has a route’s credentials', () => {
  const route = { provider: 'mistral', model: 'm', baseUrl: '', routeKind: 'byok', credentialSlot: null };

  test('the proof names no secret in the log', () => {
    const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
    home.write('.env', 'MISTRAL_API_KEY=secret-1\n');
    const live = gatewayIdentityEnvironment('default', { provider: 'mistral', baseUrl: '' }).runtimeIdentity;
    expect(runtimeRouteOwnershipEvidence('default', route, () => live)).toMatchObject({ match: true });
    expect(runtimeRouteOwnershipEvidence('default', route, () => ({ ...direct, provider: 'groq' })).code).toBe(
      'runtime-identity-mismatch',
    );
    expect(JSON.stringify(log.mock.calls)).not.toContain('secret-1');
    expect(JSON.stringify(log.mock.calls)).toContain('MISTRAL_API_KEY');
  });

  test.each([
    ['no engine runs', route],
    [
      'a managed route with an endpoint',
      { ...route, routeKind: 'managed', provider: 'deepseek', baseUrl: 'https://x.example' },
    ],
    [
      'a managed route of another slot',
      { ...route, routeKind: 'managed', provider: 'zai', credentialSlot: 'deepseek' },
    ],
  ])('%s', (_, asked) => {
    const live = asked === route ? undefined : managed;
    const nothing = { match: false, capabilitySetId: null, capabilitySetVersion: null };
    expect(runtimeRouteOwnershipEvidence('default', asked, () => live)).toEqual({
      ...nothing,
      code: 'runtime-identity-unavailable',
    });
  });
});

test('an organisation pays only for an engine that declares its policy', async () => {
  const checkout = mkdtempSync(join(tmpdir(), 'quorvel-policy-'));
  const python = execFileSync('sh', ['-c', 'command -v /usr/bin/python3 || command -v python3'], { encoding: 'utf8' });
  const ask = () => requireInstalledOrgGatewayCapability(python.trim(), checkout);
  const declare = (name: string) =>
    writeFileSync(join(checkout, 'agent/org_runtime_policy.py'), `ORG_RUNTIME_POLICY_CAPABILITY = "${name}"\n`);
  await expect(ask()).rejects.toThrow('org-runtime-policy-unavailable');
  mkdirSync(join(checkout, 'agent'));
  declare('org-fixed-payment-v1');
  await expect(ask()).resolves.toBeUndefined();
  declare('another');
  await expect(ask()).rejects.toThrow('org-runtime-policy-unavailable');
  rmSync(checkout, { recursive: true });
});
