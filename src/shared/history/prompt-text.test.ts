import { expect, test } from 'vitest';
import { normalizeBubbleContentForMatch } from './prompt-text.ts';

const OPENING = '<file name="a" mime="b">\n';

test('a pasted text with many openings of files and no end holds nobody up', () => {
  const began = performance.now();
  const words = normalizeBubbleContentForMatch(`Look\n${OPENING}milk\n</file>\n${OPENING.repeat(60_000)}`);
  expect(words.slice(0, 11)).toBe('Look <file ');
  expect(words).not.toContain('milk');
  expect(performance.now() - began).toBeLessThan(3_000);
});
