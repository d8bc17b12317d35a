import { expect, test, vi } from 'vitest';
import { isAllowedExternalUrl, isAllowedWebviewUrl } from './web-addresses.ts';

test.each([
  ['https://example.org/a', true],
  ['mailto:someone@example.org', true],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['not an address', false],
  [7, false],
])('%s goes to the system: %s', (address, allowed) => {
  expect(isAllowedExternalUrl(address)).toBe(allowed);
});

test.each([
  ['about:blank#x', false, true],
  ['http://localhost:3000/', false, true],
  ['http://[::1]:65535/', false, true],
  ['http://localhost/', false, false],
  ['http://127.0.0.1:1023/', false, false],
  ['http://192.168.0.7:3000/', true, false],
  ['https://example.org/', true, true],
  ['https://example.org/', false, false],
  ['file:///etc/passwd', true, false],
  [undefined, true, false],
])('a web view shows %s (whole web %s): %s', (address, allowHttps, allowed) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(isAllowedWebviewUrl(address, allowHttps)).toBe(allowed);
});
