/*
 * Runs short YAML texts through a session and compares the outcome character by character, so that
 * spacing, comments, quotes and line ends count as much as values. Two tables cover edits that
 * succeed, and a third covers refusals with their fault codes. The remaining tests keep a session
 * open to read values back, which editYamlNode can't show as it returns the text alone.
 */
import { describe, expect, test } from 'vitest';
import type { YamlPath } from './nodes.ts';
import { editYamlNode, openYaml } from './session.ts';

/** Each line holds the one above nine times. */
function nestedAliases(): string {
  // An array inside a template literal is joined by commas, so a1 becomes a list of nine *a0. With
  // ten such levels a10 stands for 9^10, or 3,486,784,401, leaves in a text of eleven lines.
  const lines = Array.from({ length: 10 }, (_, at) => `a${at + 1}: &a${at + 1} [${Array(9).fill(`*a${at}`)}]\n`);
  return `a0: &a0 x\n${lines.join('')}`;
}

/**
 * An undefined value removes the node at the path, or overrules it with null where a merge
 * supplies the key too.
 */
type Case = [name: string, before: string, path: YamlPath, value: unknown, after: string];

describe('an edit changes its node and nothing else', () => {
  // An emptied block collection can't just lose its lines, because a bare key would read as null.
  // For "a:\n  b: 1\n" without b, " {}" goes in behind "a:" and the line of b is cut. A text
  // without a last line end gets one before the edit and loses it afterwards: "a: 1" becomes "a:
  // 1\n", then "a: 1\nb: 2\n", then "a: 1\nb: 2". The new text above an indented comment ends up
  // in quotes because, as a block, it would take in that comment.
  test.each<Case>([
    ['same value', "a: 'x'   # c\n", ['a'], 'x', "a: 'x'   # c\n"],
    ['same text, other type', 'a: "1"\n', ['a'], 1, 'a: 1\n'],
    ['comment behind the value', 'a: x   # c\n', ['a'], 'y', 'a: "y"   # c\n'],
    ['quoted value with "#"', 'a: "x # y" # c\nb: 1\n', ['a'], 'z', 'a: "z" # c\nb: 1\n'],
    ['value folded over lines', 'a: >-\n  x\n  y\n\n# c\nb: 1\n', ['a'], 'z', 'a: "z"\n\n# c\nb: 1\n'],
    ['value on the next line', 'a:\n    x\nb: 1\n', ['a'], 'z', 'a:\n    "z"\nb: 1\n'],
    ['value that is missing', 'a:  # c\nb: 1\n', ['a'], 'z', 'a: "z"  # c\nb: 1\n'],
    ['characters that YAML reads otherwise', 'a: x\n', ['a'], '\u2028\u0085', 'a: "\\u2028\\u0085"\n'],
    ['lines that end in CR LF', 'a:\r\n  b: 1\r\n', ['a', 'c'], [1], 'a:\r\n  b: 1\r\n  c:\r\n    - 1\r\n'],
    [
      'new key at the end of its mapping',
      'a:\n   b: 1 # c\n\nd: 2\n',
      ['a', 'c'],
      3,
      'a:\n   b: 1 # c\n   c: 3\n\nd: 2\n',
    ],
    ['new key after a missing value', 'a:\n  b:\nd: 2\n', ['a', 'c'], 3, 'a:\n  b:\n  c: 3\nd: 2\n'],
    ['new key after kept blank lines', 'a: |+\n  x\n\n', ['b'], 1, 'a: |+\n  x\n\nb: 1\n'],
    [
      'new text of several lines above an indented comment',
      'a:\n  b: 1\n    # c\n',
      ['a', 'c'],
      'x\ny\n',
      'a:\n  b: 1\n  c: "x\\ny\\n"\n    # c\n',
    ],
    ['new key in a header without body', 'a:  # c\n\nb: 1\n', ['a', 'c'], 3, 'a:  # c\n  c: 3\n\nb: 1\n'],
    ['parents that are missing', 'a: 1\n', ['b', 'c', 'd'], 'x', 'a: 1\nb:\n  c:\n    d: x\n'],
    ['no document', '# only this\n', ['a'], { b: 1 }, '# only this\na:\n  b: 1\n'],
    ['text without an end of line', 'a: 1', ['b'], 2, 'a: 1\nb: 2'],
    ['byte order mark', '\uFEFFa: 1\n', ['b'], 2, '\uFEFFa: 1\nb: 2\n'],
    ['removed key with its comment', 'a: 1\nb: 2 # c\nc: 3\n', ['b'], undefined, 'a: 1\nc: 3\n'],
    ['last field of a mapping', 'a:\n  b: 1\nc: 2\n', ['a', 'b'], undefined, 'a: {}\nc: 2\n'],
    ['last item, written without indentation', 'a:\n- 1\nc: 2\n', ['a', 0], undefined, 'a: []\nc: 2\n'],
    ['first key of a list item', 'a:\n  - b: 1\n    c: 2\n', ['a', 0, 'b'], undefined, 'a:\n  - c: 2\n'],
    [
      'brackets that close below their key',
      'a: [\n  x\n]\nb: {\n c: 1\n} # d\n',
      ['b', 'c'],
      2,
      'a: [\n  x\n]\nb: {\n c: 2\n} # d\n',
    ],
    ['quoted text that goes on at the margin', 'a: "x\ny"\nb: 1\n', ['a'], 'z', 'a: "z"\nb: 1\n'],
    ['only key of the document', 'a: 1 # x\n# y\n', ['a'], undefined, '# y\n'],
    [
      'key beside a merge',
      'x: &x {b: 1}\na:\n  <<: *x\n  c: 2\n',
      ['a', 'c'],
      3,
      'x: &x {b: 1}\na:\n  <<: *x\n  c: 3\n',
    ],
  ])('%s', (_, before, path, value, after) => {
    expect(editYamlNode(before, path, value)).toBe(after);
  });

  // Many cases hand over a whole collection, which is still changed member by member, so members
  // that stay keep their comments and spacing. Going from [b, c, e] to [a, b, e, f] puts a in
  // front, drops c along with "# 2" and adds f at the end. Brackets the user wrote stay while they
  // hold something, but an empty "[]" gives way to items below the key.
  test.each<Case>([
    ['merge', 'a:\n  b: 1 # one\n  c: 2\n', ['a'], { b: 1, d: 3 }, 'a:\n  b: 1 # one\n  d: 3\n'],
    ['mapping on one line, merged', 'a: {b: 1}\n', ['a'], { b: 1, c: 2 }, 'a: {b: 1, c: 2}\n'],
    ['mapping in a list', 'a:\n- {b: 1}\n', ['a', 0], { b: 1, c: 2 }, 'a:\n- {b: 1, c: 2}\n'],
    ['mapping in braces over lines', 'a: {b: 1,\n  c: 2}\n', ['a'], { b: 1, c: 3 }, 'a: {b: 1,\n  c: 3}\n'],
    ['field before the brace', '{a: 1}\n', ['b'], 2, '{a: 1, b: 2}\n'],
    ['field after a last comma', 'x: {a: 1, }\n', ['x', 'b'], 2, 'x: {a: 1, b: 2, }\n'],
    ['field out of braces', 'x: {a: 1, b: 2, c: 3}\n', ['x', 'b'], undefined, 'x: {a: 1, c: 3}\n'],
    ['last field out of braces', 'x: {a: 1, b: 2}\n', ['x', 'b'], undefined, 'x: {a: 1}\n'],
    ['appended item', 'a:\n  -   1\n  -   2 # c\nb: 1\n', ['a'], [1, 2, 3], 'a:\n  -   1\n  -   2 # c\n  - 3\nb: 1\n'],
    ['dropped item', 'a:\n- 1\n- 2\nb: 1\n', ['a'], [1], 'a:\n- 1\nb: 1\n'],
    ['item of an empty list', 'a:\n  b: []  # c\n', ['a', 'b', 0], 'x', 'a:\n  b:  # c\n    - x\n'],
    [
      'items beside comments',
      'a:\n- b # 1\n- c # 2\n- e # 3\n',
      ['a'],
      ['a', 'b', 'e', 'f'],
      'a:\n- a\n- b # 1\n- e # 3\n- f\n',
    ],
    ['items on one line', 'a: [b, c, e] # 1\n', ['a'], ['a', 'b', 'e', 'f'], 'a: ["a", b, e, "f"] # 1\n'],
    ['items in brackets over lines', 'a: [\n  b, # 1\n  c, # 2\n]\n', ['a'], ['b'], 'a: [\n  b, # 1\n]\n'],
    ['text of several lines', 'a: | # c\n    x\n    y\nb: 1\n', ['a'], 'z\n\ny\n', 'a: | # c\n    z\n\n    y\nb: 1\n'],
    [
      'removed value that is inherited too',
      'x: &x {b: 1}\na:\n  <<: [*x]\n  b: 2\n',
      ['a', 'b'],
      undefined,
      'x: &x {b: 1}\na:\n  <<: [*x]\n  b: null\n',
    ],
    ['key with a dot', 'a:\n  gpt-4.1: 1\n', ['a', 'gpt-4.1'], 2, 'a:\n  gpt-4.1: 2\n'],
    ['inherited value', 'x: &x {b: 1}\na:\n  <<: *x\n', ['a', 'b'], 2, 'x: &x {b: 1}\na:\n  <<: *x\n  b: 2\n'],
  ])('%s', (_, before, path, value, after) => {
    expect(editYamlNode(before, path, value)).toBe(after);
  });
});

test('a session sees its own changes and what is inherited', () => {
  // The value 010 is read as 8, while getText gives the scalar as it is written. The path a.b has
  // no node of its own and is found through the merge.
  const session = openYaml('x: &x {b: 010}\na:\n  <<: *x\n  c: 010\n');
  expect([session.get('a.b'), session.getText('a.c')]).toEqual([8, '010']);
  // This equals the inherited value, so set returns before it records a change, and no b appears
  // under a in the final text.
  session.set('a.b', 8);
  session.set('d.e', true);
  // The merge brings in b but not c, so c is really taken out rather than overruled by null.
  session.remove('a.c');
  expect([session.get('d'), session.getText('d.e'), session.get('a.c')]).toEqual([{ e: true }, 'true', undefined]);
  expect(session.text()).toBe('x: &x {b: 010}\na:\n  <<: *x\nd:\n  e: true\n');
});

test.each<[name: string, text: string, path: YamlPath, value: unknown, fault: object]>([
  ['no path', 'a: 1\n', [], 1, { code: 'yaml-bad-path' }],
  ['a path to the prototype', 'a: 1\n', ['a', '__proto__'], 1, { code: 'yaml-bad-path' }],
  ['a field under a text', 'b: 1\na: x\n', ['a', 'b'], 1, { code: 'yaml-no-container', key: 'a.b', line: 2 }],
  ['a field through an alias', 'a: &a {b: 1}\nc: *a\n', ['c', 'b'], 2, { code: 'yaml-no-container' }],
  ['a node that others refer to', 'a: &a x\nb: *a\n', ['a'], 'y', { code: 'yaml-unverified', key: 'a', line: 1 }],
  ['a gap in a list', 'a:\n  - 1\n', ['a', 2], 1, { code: 'yaml-no-container' }],
  ['a list that holds itself', 'a: &a [*a]\nb: 1\n', ['b'], 2, { code: 'yaml-unreadable' }],
  ['aliases that stand for billions of nodes', nestedAliases(), ['b'], 2, { code: 'yaml-unreadable' }],
  ['equal keys', 'a: 1\nkey: 1\nkey: 2\n', ['a'], 3, { code: 'yaml-repeated-key', key: 'key', line: 3 }],
  ['a bracket left open', 'a: 1\nb: [x\nc: 1\nd: 2\n', ['a'], 3, { code: 'yaml-unreadable', line: 2 }],
])('refused: %s', (_, text, path, value, fault) => {
  // The whole edit runs inside the callback because faults can arise on opening, in set or in
  // text(). Only the fields listed in the table are compared.
  expect(() => editYamlNode(text, path, value)).toThrow(expect.objectContaining(fault));
});

test('thousands of brackets that close at the margin are read in one pass', () => {
  // In the plain text of note, the apostrophe, bracket and double quote open nothing. The brackets
  // of args are real, although their content and end stand at the margin, left of the key.
  const blocks = Array.from(
    { length: 2000 },
    (_, at) => `  s${at}:\n    note: it's [not\n      "a list\n    args: [\n"x"\n]\n`,
  );
  // The last block is the one to look at: a quote or bracket misread in an earlier block would
  // shift where the later ones begin.
  expect(openYaml(`servers:\n${blocks.join('')}`).get('servers.s1999')).toEqual({
    note: 'it\'s [not "a list',
    args: ['x'],
  });
});
