import { expect, test, vi } from 'vitest';
import type { ViewCommand, ViewEvent } from '../../../shared/web-view.ts';
import { linkedAddress, typedAddress } from './address.ts';
import { INSPECTOR_SCRIPT, RESULT_MARKER } from './inspector.ts';
import { inspectionRequest } from './markup.ts';
import { createPreview } from './preview.ts';

const ELEMENT = { tagName: 'p', id: '', className: '', outerHTML: '<p>Hi</p>' };

test.each([
  [' localhost:3000/a ', 'http://localhost:3000/a'],
  ['LOCALHOST:3000', 'https://LOCALHOST:3000'],
  ['HTTP://a.example', 'HTTP://a.example'],
  ['file:///etc', 'https://file:///etc'],
  ['  ', null],
])('typing "%s" leads to %s', (typed, url) => expect(typedAddress(typed)).toBe(url));

test('a relative link leads nowhere', () => expect(linkedAddress('docs/setup.md')).toBeNull());

test('long markup is cut, and its block still ends', () => {
  const text = inspectionRequest({ ...ELEMENT, outerHTML: `<p>${'x'.repeat(50_000)}</p>` });
  expect(text.length).toBeLessThan(20_200);
  expect(text).toMatch(/<!-- … -->\n```$/);
});

test('only a whole element from the picker’s own world counts, and the picker works after a move inside the page', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const sent: ViewCommand[] = [];
  let hear = (_: ViewEvent) => {};
  vi.stubGlobal('ostrelAPI', {
    openWebPreview(_: number, onEvent: typeof hear) {
      hear = onEvent;
      return { send: (command: ViewCommand) => sent.push(command) };
    },
  });
  const picked = vi.fn();
  const preview = createPreview(picked);
  const say = (value: unknown, isolated = true) =>
    hear({ type: 'console', message: RESULT_MARKER + JSON.stringify(value), source: '', line: 0, isolated });
  preview.navigate('https://a.example/');
  hear({ type: 'ready' });
  hear({ type: 'navigated', url: 'https://a.example/#b', inPage: true });

  say(ELEMENT); // The picker is off.
  preview.change({ isInspecting: true });
  expect(sent.at(-1)).toEqual({ type: 'run', script: INSPECTOR_SCRIPT });
  say(ELEMENT, false);
  for (const shape of [null, { ...ELEMENT, outerHTML: 1 }]) {
    say(shape);
    preview.change({ isInspecting: true });
  }
  expect(picked).not.toHaveBeenCalled();
  say(ELEMENT);
  expect(picked).toHaveBeenCalledExactlyOnceWith(ELEMENT);
});

test('frames that fail without end do not fill the log', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const url = `https://a.example/${'x'.repeat(100_000)}`;
  vi.stubGlobal('ostrelAPI', {
    openWebPreview(_: number, hear: (event: ViewEvent) => void) {
      for (let n = 0; n < 1000; n++) hear({ type: 'failed', url, description: '', mainFrame: false, aborted: true });
      return { send() {} };
    },
  });
  createPreview(vi.fn()).navigate('https://a.example/');
  expect(warn.mock.calls.join().length).toBeLessThan(300_000);
  warn.mockRestore();
  vi.unstubAllGlobals();
});
