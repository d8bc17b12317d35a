import { expect, test } from 'vitest';
import { diagnosticEndpoint, diagnosticSessionRoute } from './session-route.ts';

test.each([
  ['https://api.example.com/v1/', { origin: 'https://api.example.com', path: '/v1/' }],
  [
    'https://u:secret@x.example:8443/v1/secret?key=secret',
    { path: '<redacted-path>', hasUserInfo: true, hasQuery: true },
  ],
  [' http://x.example/#secret', { path: '/', hasFragment: true, surroundingWhitespace: true }],
  ['secret', { present: true, invalid: true, length: 6 }],
  [' ', { present: true, value: ' ' }],
  [undefined, { present: false }],
])('the endpoint %j can be logged', (url, endpoint) => {
  expect(diagnosticEndpoint(url)).toMatchObject(endpoint);
  expect(JSON.stringify(diagnosticEndpoint(url))).not.toContain('secret');
});

test('a route without an API mode isn’t one with an empty mode', () => {
  expect(diagnosticSessionRoute('p', 'm').apiMode).toEqual({ present: false, value: undefined });
  expect(diagnosticSessionRoute('p', 'm', '', '').apiMode).toEqual({ present: true, value: '' });
});
