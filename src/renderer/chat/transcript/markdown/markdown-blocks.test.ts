/*
 * Checks where Markdown is cut into blocks and sections. Cutting may lose no text, and a text that
 * grows piece by piece must end with the same sections as one read at once.
 */
import { expect, test } from 'vitest';
import { markdownBlocks, markdownSections, type Sections } from './markdown-blocks.ts';

test.each<[string, string, number]>([
  ['paragraphs', 'One\ntwo\n\nThree\n\n\nFour\n', 3],
  ['code with blank lines', 'See:\n\n```ts\na\n\nb\n```\n\nDone', 3],
  ['an open code block', '```\na\n\nb', 1],
  ['a longer fence around a shorter one', '````md\n```\n\nx\n```\n\n````\n\nafter', 2],
  ['a document with code in it, all in the same fence', '```md\n```sh\nx\n```\n\n## Use\n```\n\nafter', 2],
  ['a list with air between its items', '1. a\n\n2. b\n\n   more of b\n\n3. c\n\nText', 2],
  ['a list right below its text', 'So:\n1. a\n\n   ```\n   x\n   ```\n\n2. b\n\nText', 2],
  ['an indented list', ' - a\n\n   more of a\n\n - b', 1],
  ['paragraphs that begin with a blank', ' One\n\n two', 2],
  ['indented code with blank lines', 'See\n\n    a\n\n    b', 1],
  ['a list after text', 'Text\n\n- a\n- b', 2],
  ['a link defined elsewhere', 'See [it][1].\n\nMore\n\n[1]: https://example.org', 1],
  ['nothing', '\n \n', 0],
])('%s', (_, text, count) => {
  const blocks = markdownBlocks(text);
  expect(blocks).toHaveLength(count);
  // Blocks are cut at line ends, so joining them gives the text back, except for blank lines
  // around it.
  expect(blocks.join('\n').trim()).toBe(text.trim());
});

test('a text that streams in has the same sections as the whole one, and keeps those that are complete', () => {
  const whole = Array.from({ length: 40 }, (_, n) => `Paragraph ${n}\n\n\`\`\`\na\n\nb\n\`\`\`\n\n`).join('');
  let grown: Sections | undefined;
  // Steps of 7 characters also stop inside fences and words. The bound lets the last step reach
  // the whole text.
  for (let end = 7; end < whole.length + 7; end += 7) grown = markdownSections(whole.slice(0, end), grown);
  expect(grown?.sections).toEqual(markdownSections(whole).sections);
  // 40 paragraphs and 40 pieces of code are 80 blocks; at 12 a section that makes 7, the last with
  // 8.
  expect(grown?.sections).toHaveLength(7);
  // The definition may serve links in sections already complete, so these are given up for a
  // single one.
  expect(markdownSections(`${whole}[1]: https://example.org`, grown).sections).toHaveLength(1);
});
