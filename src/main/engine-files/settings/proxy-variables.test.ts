/*
 * Checks which proxy a process is given, which hosts it reaches directly, and how addresses are
 * found in text and typed proxies normalised. Most cases call `proxyVariables` with the profile's
 * own proxy, an environment and the desktop's routes, and look at the variables that come out.
 */
import { expect, test } from 'vitest';
import { proxyAddress } from '../../../shared/engine/proxy.ts';
import { hostsIn, proxyVariables } from './proxy-variables.ts';

const system = { http: '', https: 'PROXY desktop:1', except: [] };

test.each([
  ["the profile's own first", 'socks5://own:1', { https_proxy: 'http://env:1', no_proxy: '*' }, 'socks5://own:1'],
  ["the environment's with its password", '', { ALL_PROXY: 'http://a:b@env:1' }, 'http://a:b@env:1'],
  ["the desktop's last", '', {}, 'http://desktop:1'],
])('%s, and this machine directly', (_, own, env, expected) => {
  const variables = proxyVariables(own, env, system);
  expect([variables.https_proxy, variables.HTTPS_PROXY]).toEqual([expected, expected]);
  // In the first row the environment's "*" is dropped from the list, since a proxy of the
  // profile's own outranks it; otherwise it would mean no proxy at all.
  expect(variables.NO_PROXY?.split(',')).toEqual(['127.0.0.1', 'localhost', '::1']);
});

test("no proxy, no variables; and the user's exceptions stay", () => {
  expect(proxyVariables('', {}, { ...system, https: '' })).toEqual({});
  expect(proxyVariables('', { no_proxy: '*' }, system)).toEqual({});
  expect(proxyVariables('http://own:1', { NO_PROXY: 'a.lan, b.lan' }, system).no_proxy).toMatch(/,a\.lan,b\.lan$/);
});

test("the desktop's exceptions are handed on, and known hosts that they mean by name", () => {
  const desktop = { ...system, except: ['192.168.0.0/16', '<local>'] };
  const hosts = hostsIn(
    'url: http://gpu:8000/v1, [https://me:pw@192.168.3.4/v1] http://api.example.com "ws://[fd00::7]:1"',
  );
  expect(hosts).toEqual(['gpu', '192.168.3.4', 'api.example.com', '[fd00::7]']);
  // The end of the pattern matters: `api.example.com` matches no exception and must not follow.
  expect(proxyVariables('', {}, desktop, hosts).no_proxy).toMatch(/::1,192\.168\.0\.0\/16,<local>,gpu,192\.168\.3\.4$/);
  // With an own proxy the desktop's exceptions aren't used, so nothing excepts `gpu`.
  expect(proxyVariables('http://own:1', {}, desktop, hosts).no_proxy).not.toContain('gpu');
  expect(proxyVariables('', {}, { ...desktop, except: ['*'] }, hosts)).toEqual({});
});

// An empty string means that no proxy is wanted, undefined that the typed text is refused.
test.each([
  [' proxy:8080 ', 'http://proxy:8080'],
  ['socks5://127.0.0.1:1080', 'socks5://127.0.0.1:1080'],
  [' ', ''],
  ['ftp://proxy', undefined],
  ['http://proxy/script.pac', undefined],
  ['http://a\nb', undefined],
])('%j as a proxy is %j', (typed, address) => expect(proxyAddress(typed)).toBe(address));
