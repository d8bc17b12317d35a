/*
 * Checks that a stored prompt keeps its whole text as content, while the files around its words
 * become attachments and the caption holds the words alone.
 */
import { expect, test } from 'vitest';
import { type BubbleMessage, captionOf } from '../../conversation/index.ts';
import { dbItemsToChatMessages } from './from-history.ts';

const PICTURE = '@image:/h/images/upload_20260102_030405_1.png';

// In the first row the 19 digits before `a b.txt` are cut from the name; references among the
// words, as in `What does`, stay text.
test.each<[string, string, string[]]>([
  ['@file:"/h/1767225600000000000-a b.txt"\n@file:/c.pdf\n\nLook\n\n@folder:/x/y/', 'Look', ['a b.txt', 'c.pdf', 'y']],
  [`@file:"C:\\\\a.pdf"\n\nLook\n${PICTURE}`, 'Look', ['a.pdf']],
  ['@file:"/a.pdf"', '', ['a.pdf']],
  ['Hi\n\n<file name="R&amp;D" mime="t">\nmilk\n</file>\n\n[Attached file: /c d.pdf]', 'Hi', ['R&D', 'c d.pdf']],
  ['What does\n@file:/a\nmean?', 'What does\n@file:/a\nmean?', []],
  ['@file:/a is what?\n</file>', '@file:/a is what?\n</file>', []],
])('the stored prompt %j reads as %j', (content, caption, names) => {
  const [row] = dbItemsToChatMessages([{ kind: 'user', id: 1, content, timestamp: 1 }]) as [BubbleMessage];
  expect([row.content, captionOf(row)]).toEqual([content, caption]);
  expect(row.historyFiles?.files.map(({ name }) => name) ?? []).toEqual(names);
});
