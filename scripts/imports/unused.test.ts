/*
 * Feeds invented files through readModule and unusedExports together, so a change to the patterns
 * of the one or the marking of the other shows up here. Results are strings of file and export
 * name, in the order in which the files are given and their exports found.
 */
import { expect, test } from 'vitest';
import { readModule } from './module-text.ts';
import { unusedExports } from './unused.ts';

function unusedIn(files: Record<string, string>): string[] {
  const modules = new Map(Object.entries(files).map(([file, text]) => [file, readModule(file, text)]));
  return unusedExports(modules, (file) => file.includes('.test.')).map(({ file, name }) => `${file} ${name}`);
}

// The second row has a comma inside a comment, which would split the list wrongly if comments
// weren't removed first. An awaited or `typeof` import takes only the names that the user
// mentions; a bare `import()` takes them all.
test.each<[name: string, user: string, isUsed: boolean]>([
  ['by name', `import { type Other, thing as it } from './a.ts';`, true],
  ['over several lines', `import type {\n  Other, // why\n  /** Also this, that */\n  thing,\n} from './a.ts';`, true],
  ['as a whole', `import * as all from './a.ts';`, true],
  ['on demand', `const { thing } = await import('./a.ts');`, true],
  ['on demand, for somebody else', `const load = () => import('./a.ts');`, true],
  ['in a type', `type Thing = typeof import('./a.ts').thing;`, true],
  ['not: another export', `import { Other } from './a.ts';`, false],
  ['not: another one on demand', `const { other } = await import('./a.ts');`, false],
  ['not: a word of the text', `const thing = './a.ts';`, false],
])('an export is taken %s', (_, user, isUsed) => {
  const files = { 'm/a.ts': 'export const thing = 1;\n', 'm/b.ts': `${user}\n` };
  expect(unusedIn(files)).toEqual(isUsed ? [] : ['m/a.ts thing']);
});

test.each([
  'export async function thing() {}',
  'export default function thing() {}',
  'export interface thing {}',
  'export const { thing, other: used } = made;',
  'const thing = 1;\nexport { thing };',
  `export { other as thing } from './c.ts';`,
])('an export that nobody takes is found: %s', (text) => {
  // The import of `used` matters for the unpacking row alone: `other: used` is offered under its
  // new name, so only `thing` is left over.
  const files = { 'a.ts': `${text}\n`, 'b.ts': `import { used } from './a.ts';\n`, 'c.ts': '' };
  expect(unusedIn(files)).toEqual([`a.ts ${text.includes('default') ? 'default' : 'thing'}`]);
});

test('what is handed on for nobody is unused where it comes from, too', () => {
  const files = { 'm/a.ts': 'export const thing = 1;\n', 'm/index.ts': `export { thing } from './a.ts';\n` };
  expect(unusedIn(files)).toEqual(['m/a.ts thing', 'm/index.ts thing']);
  // Taking the name from index.ts is followed back to a.ts, so one import clears both.
  expect(unusedIn({ ...files, 'b.ts': `import { thing } from './m/index.ts';\n` })).toEqual([]);
});

test('a test may take what its file uses itself, but keeps nothing alive and has nothing handed on', () => {
  const files = {
    'a.ts': 'export const rule = 1;\nexport const dead = 2;\nexport const act = () => rule;\n',
    'index.ts': `export { act, rule } from './a.ts';\n`,
    'b.ts': `import { act } from './index.ts';\n`,
  };
  // `rule` stands twice in a.ts, so it has a use of its own there and a test may take it. `dead`
  // has none. What index.ts hands on never counts as used by a test.
  const unused = ['a.ts dead', 'index.ts rule'];
  expect(unusedIn({ ...files, 'a.test.ts': `import { dead, rule } from './a.ts';\n` })).toEqual(unused);
  expect(
    unusedIn({ ...files, 'a.test.ts': `import { rule } from './index.ts';\nimport { dead } from './a.ts';\n` }),
  ).toEqual(unused);
  // Mocking a module doesn't take it, so `rule` loses its only taker and joins the list.
  expect(unusedIn({ ...files, 'a.test.ts': `vi.mock(import('./a.ts'), () => ({ dead: 3 }));\n` })).toEqual([
    'a.ts rule',
    ...unused,
  ]);
});
