/*
 * Runs answers through parseMediaTokens and compares the sources found, in text order, with the
 * expected ones. Rows with an empty list, and those with code blocks or spans, pin down what must
 * stay text.
 */
import { expect, test } from 'vitest';
import { parseMediaTokens } from './tokens.ts';

test.each<[string, string[]]>([
  ['Here: MEDIA: `/tmp/my shot.png`', ['/tmp/my shot.png']],
  ['**MEDIA:/tmp/a.pdf**.', ['/tmp/a.pdf']],
  ['![x](C:\\Users\\me\\a b.png "title") ![y](</tmp/c d.png>)', ['C:\\Users\\me\\a b.png', '/tmp/c d.png']],
  ['|/tmp/a.csv|**~/b.tar.gz**|', ['/tmp/a.csv', '~/b.tar.gz']],
  ['见/tmp/报告.pdf。', ['/tmp/报告.pdf']],
  ['/tmp/my report.pdf', ['/tmp/my report.pdf']],
  ['/tmp/a.png and \\\\host\\b.png', ['/tmp/a.png', '\\\\host\\b.png']],
  ['https://example.org/a.png src/a.png /src/main.ts ![]()', []],
  ['`/tmp/a.png` ``a ` /tmp/b.png``', []],
  ['```\nMEDIA:/tmp/a.png\n```\n/tmp/b.png\n~~~\n/tmp/c.png', ['/tmp/b.png']],
])('%j', (text, sources) => {
  const segments = parseMediaTokens(text);
  expect(segments.flatMap((one) => (one.type === 'media' ? one.token.src : []))).toEqual(sources);
  // Raw pieces and text joined again must equal the input, so a cut can neither drop nor double a
  // character.
  expect(segments.map((one) => (one.type === 'media' ? one.raw : one.value)).join('')).toBe(text);
});
