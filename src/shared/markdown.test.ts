/*
 * Pins down which signs `withoutMarkdown` takes away, which it leaves because they belong to
 * names, code or sums, and that hostile-looking repetition stays fast.
 */
import { expect, test } from 'vitest';
import { withoutMarkdown } from './markdown.ts';

// The strings spread in at the end are paired with themselves: they must come out unchanged.
test.each([
  ['# **Plan** the _trip_\n## ~~now~~', 'Plan the trip now'],
  ['**Fix `a_b()`** in [the build](https://example.test/x_(y)) and ![it](a.png)', 'Fix a_b() in the build and it'],
  ['**very *much* so**', 'very much so'],
  ['请**修复**这个_问题_', '请修复这个问题'],
  ['* milk\n* eggs', 'milk * eggs'],
  ['You wrote:\n\n> Write\n> it', 'You wrote: Write it'],
  ['Prices:\n\n| a | b |\n|---|:-:|\n| 1 | 2 |', 'Prices: a b 1 2'],
  ['```ts\nconst a = b * c * d;\n```', 'ts const a = b * c * d;'],
  ...[
    'Why does read_config() return [] (not null)?',
    '__init__.py and _private or snake_case_name',
    'def f(*args, **kwargs)',
    'Port C# to F#, see #12 and ~/notes~',
    '2 * 3 * 4 is 2*3*4, and x**2 + y**2',
    'Find src/**/*.test.ts and *.md',
    'arr[i] = map[key](value)',
  ].map((names) => [names, names]),
])('%j reads %j', (text, words) => {
  expect(withoutMarkdown(text)).toBe(words);
});

// The first text has over a million characters and the second 8,000; unclosed marks like these can
// make a backtracking pattern slow.
test('a text full of openings is read in no time', () => {
  const started = performance.now();
  withoutMarkdown('*a'.repeat(500_000) + '`_b ['.repeat(1000));
  withoutMarkdown(' [a](b "'.repeat(1000));
  expect(performance.now() - started).toBeLessThan(200);
});
