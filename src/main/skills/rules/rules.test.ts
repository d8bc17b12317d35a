import { expect, test } from 'vitest';
import { cmpSemver } from '../../../shared/semver.ts';
import { classifySkillCliOutput } from './cli-output.ts';
import { importedFrontmatter, parseSkillFrontmatter } from './front-matter.ts';

test.each([
  ['# Title\n\nOne sentence.', { name: 'Title', description: 'One sentence.', version: '1.0.0' }],
  [`## Second\n${'x'.repeat(200)}`, { name: '', description: 'x'.repeat(120) }],
  ['---\r\nname: "a"\r\nversion: 1.10\r\nauthor: Ann\r\n---', { name: 'a', version: '1.10', publisher: 'Ann' }],
  [
    '---\nauthor: Ann\npublisher: Bo\ndescription: >\n  Two\n  lines\n---',
    { publisher: 'Bo', description: 'Two lines' },
  ],
  ['---\nname: a\ndescription: [\n---', { name: 'a', description: '' }],
  ['---\nname: unclosed', { name: '' }],
])('a list reads %j', (text, facts) => expect(parseSkillFrontmatter(text)).toMatchObject(facts));

test('a row of blanks in the front matter takes no time', () =>
  expect(parseSkillFrontmatter(`---\nauthor:${' '.repeat(3900)}a'b\nauthor: Ann\n---`).publisher).toBe('Ann'));

test.each(['---\n---\nname: body\n---\n', 'Text\n---\nname: body\n---\n'])('an import finds no name in %j', (text) =>
  expect(importedFrontmatter(text)).toEqual({}),
);

test.each([
  ["Resolving 'a'...\nInstalled: a", { success: true }],
  ["Resolving 'a'...\n\nError: no network ", { success: false, error: 'Error: no network' }],
  ["No skill named 'a'", { success: false, error: "No skill named 'a'" }],
])('the command line says %j', (output, result) => expect(classifySkillCliOutput(output)).toEqual(result));

test.each([
  ['1.10.0', '1.9.9', 1],
  ['2.0.0-beta', '2.0.0', 0],
  ['abc', '0.0.1', -1],
])('%s against %s', (one, other, order) => expect(cmpSemver(one, other)).toBe(order));
