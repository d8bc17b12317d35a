import { expect, test } from 'vitest';
import { isExcepted, noProxyEntries } from './proxy-exceptions.ts';

test.each([
  ['localhost', [], true],
  ['[::1]', [], true],
  ['api.example.com', ['example.com'], true],
  ['api.example.com', [' .example.com:443'], true],
  ['notexample.com', ['example.com'], false],
  ['192.168.1.7', ['192.168.*'], true],
  ['192.168.1.7', ['192.168.0.0/16'], true],
  ['192.169.1.7', ['192.168.0.0/16', '10/8'], false],
  ['169.254.1.7', ['169.254/16'], true],
  ['[fd00::7]', ['fd00::7'], true],
  ['gpu-test.lan', ['*-test.lan'], true],
  ['box', ['<local>'], true],
  ['box.lan', ['<local>', ''], false],
  ['anything.com', ['*'], true],
])('%s is excepted by %j: %s', (host, except, expected) => {
  expect(isExcepted(host, except)).toBe(expected);
});

test('programs are told nothing that one of them fails at', () => {
  const written = [
    '*.lan',
    '192.168.*',
    '169.254/16',
    '[::1]',
    'fe80::/10',
    '<local>',
    'a-*.lan',
    'bücher.lan',
    ' b.lan:80',
  ];
  expect(noProxyEntries(written)).toEqual([
    '.lan',
    '192.168.0.0/16',
    '169.254.0.0/16',
    '::1',
    '<local>',
    'a-*.lan',
    'b.lan:80',
  ]);
});
