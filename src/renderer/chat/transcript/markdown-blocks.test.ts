/*
 * Checks how many pieces a Markdown text is cut into, and that joining them gives the text back.
 */
import { expect, test } from 'vitest';
import { markdownBlocks } from './markdown-blocks.ts';

test.each<[string, string, number]>([
  ['paragraphs', 'One\ntwo\n\nThree\n\n\nFour\n', 3],
  ['code with blank lines', 'See:\n\n```ts\na\n\nb\n```\n\nDone', 3],
  ['an open code block', '```\na\n\nb', 1],
  ['a longer fence around a shorter one', '````md\n```\n\nx\n```\n\n````\n\nafter', 2],
  ['a list with air between its items', '1. a\n\n2. b\n\n   more of b\n\n3. c\n\nText', 2],
  ['a list after text', 'Text\n\n- a\n- b', 2],
  ['a link defined elsewhere', 'See [it][1].\n\nMore\n\n[1]: https://example.org', 1],
  ['nothing', '\n \n', 0],
])('%s', (_, text, count) => {
  const blocks = markdownBlocks(text);
  expect(blocks).toHaveLength(count);
  // A piece keeps the blank lines after it, so one line break between pieces is enough.
  expect(blocks.join('\n').trim()).toBe(text.trim());
});
