import { expect, test } from 'vitest';
import { proxyAddress } from '../../../shared/engine/proxy.ts';
import { NO_SYSTEM_PROXY, proxyVariables } from './proxy-variables.ts';

const system = { http: '', https: 'http://desktop:1', direct: [] };

test.each([
  ["the profile's own first", 'socks5://own:1', { https_proxy: 'http://env:1', no_proxy: '*' }, 'socks5://own:1'],
  ["the environment's with its password", '', { ALL_PROXY: 'http://a:b@env:1' }, 'http://a:b@env:1'],
  ["the desktop's last", '', {}, 'http://desktop:1'],
])('%s, and this machine directly', (_, own, env, expected) => {
  const variables = proxyVariables(own, env, system);
  expect([variables.https_proxy, variables.HTTPS_PROXY]).toEqual([expected, expected]);
  expect(variables.NO_PROXY?.split(',')).toEqual(['127.0.0.1', 'localhost', '::1', '[::1]']);
});

test("no proxy, no variables; and the user's exceptions stay", () => {
  expect(proxyVariables('', {}, NO_SYSTEM_PROXY)).toEqual({});
  expect(proxyVariables('', { no_proxy: '*' }, system)).toEqual({});
  expect(proxyVariables('http://own:1', { NO_PROXY: 'a.lan, b.lan' }, system).no_proxy).toMatch(/,a\.lan,b\.lan$/);
});

test.each([
  [' proxy:8080 ', 'http://proxy:8080'],
  ['socks5://127.0.0.1:1080', 'socks5://127.0.0.1:1080'],
  [' ', ''],
  ['ftp://proxy', undefined],
  ['http://proxy/script.pac', undefined],
  ['http://a\nb', undefined],
])('%j as a proxy is %j', (typed, address) => expect(proxyAddress(typed)).toBe(address));
