/*
 * Checks how edits change the raw text of a `.env` file and how its text is read back. The edit
 * cases write a file into the test home, change it through `setEnvValue` or `setEnvValues`, then
 * compare the file's text or what `readEnv` gives. The parsing cases hand their text straight to
 * `parseEnv`.
 */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { readEnv, setEnvValue, setEnvValues } from './env-file.ts';
import { parseEnv } from './env-text.ts';

const home = useTestHome();

test.each<[name: string, before: string, key: string, value: string, after: string]>([
  ['a commented line comes back to life', 'X=1\n# A_KEY = old # c\n', 'A_KEY', 'new', 'X=1\nA_KEY=new\n'],
  ['a later active line would win, so it follows', 'A=1\n#A=2\nA=3\n', 'A', '9', 'A=9\n#A=2\nA=9\n'],
  ['an exported line stays exported', 'export A=1\n', 'A', '2', 'export A=2\n'],
  ['a new key goes to the end', 'X=1\n', 'A', '2', 'X=1\nA=2\n'],
  ['a note stays', 'A=1 # why\r\n', 'A', 'x y', "A='x y' # why\r\n"],
  ['a value over lines goes whole', 'A_KEY="-- BEGIN\nabc\n-- END"\nX=1\n', 'A_KEY', '', 'X=1\n'],
  [
    'an open quote goes, and gives back what it swallowed',
    "A_TOKEN='1\nB_KEY='2'\n# don't\nX=1\n",
    'A_TOKEN',
    'new',
    "A_TOKEN=new\nB_KEY='2'\n# don't\nX=1\n",
  ],
  ['so it does with its key', 'A_TOKEN="1\nB_KEY="2"\n', 'A_TOKEN', '', 'B_KEY="2"\n'],
  ['a line inside a value is no key', 'X="a\nA=1\n"\n', 'A', '2', 'X="a\nA=1\n"\nA=2\n'],
  ['a longer name is another key', 'MY_A=1\nA_B=1', 'A', '2', 'MY_A=1\nA_B=1\nA=2\n'],
  ['an empty credential goes away', '#HF_TOKEN=1\nX=1\nexport HF_TOKEN=2\n', 'HF_TOKEN', '', 'X=1\n'],
  ['an empty setting stays as empty', 'SWITCH=1\n', 'SWITCH', '', 'SWITCH=\n'],
])('%s', (_, before, key, value, after) => {
  home.write('.env', before);
  setEnvValue(key, value);
  expect(home.read('.env')).toBe(after);
  // A key that was taken out is missing here, while a setting kept as empty reads as ''; both must
  // match an empty `value`.
  expect(readEnv()[key] ?? '').toBe(value);
});

test('a file is made for a value, never for a removal', () => {
  // Taking a key out of an empty text changes nothing, so `editedEnvText` returns undefined and no
  // file is written.
  setEnvValue('A_KEY', '');
  expect(existsSync(home.path('.env'))).toBe(false);
  setEnvValue('A_KEY', 'x', 'work');
  expect(home.read('profiles/work/.env')).toBe('A_KEY=x\n');
});

test.each([
  ['A-B', 'x'],
  ['A', 'x\nB=1'],
])('refused: %j=%j', (key, value) => {
  // Keys and values are checked before the text is edited: a line break in a value would add a
  // second assignment, here `B=1`.
  expect(() => setEnvValue(key, value)).toThrow();
  expect(existsSync(home.path('.env'))).toBe(false);
});

test('values are read as the engine reads them', () => {
  // `D` has no closing quote, so only its own line is skipped and `G` survives. In `H` the
  // backslash takes the closing quote, so the value runs on to the quote after `I=` and both keys
  // are lost.
  const text = `\uFEFFA= "x y" \r\n#B=1\nexport C="" # none yet\nE=a=b#c # d\nF="1\\n\${E}"\nnot a line\nD="\nG=2\nH='a\\'\nI='b c'`;
  expect(parseEnv(text)).toEqual({ A: 'x y', C: '', E: 'a=b#c', F: '1\na=b#c', G: '2' });
  const odd = `\x85A=1\x1c#\n="\nB=2\n"x\nC "\nD=3\n"\n'E\nF=4\nG\u200b=5\n`;
  expect(parseEnv(odd)).toEqual({ A: '1', B: '2', D: '3', F: '4', 'G\u200b': '5' });
});

test('any values come back from one write', () => {
  // `D` is written as `${:-$}{HOME}`, whose nameless variable gives back "$", so HOME is not
  // filled in.
  const values = { A: ' x ', B: `it's "so" # not`, C: 'C:\\My files\\', D: `\${HOME}`, E: '"', F: 'a\\nb' };
  setEnvValues(values);
  expect(readEnv()).toEqual(values);
});

test.each([
  ['a quote that was left open', "OPEN='abc\n"],
  ['a quote before a key', "'OPEN=abc\n"],
  ['a backslash that takes the closing quote', "OPEN='C:\\notes\\'\n"],
])('%s is named, and nothing is written into it', (_, line) => {
  home.write('.env', `X=1\n${line}`);
  // The line and key are those of the open quote, not of `A`, whose own quotes would have closed
  // it.
  const fault = expect.objectContaining({ code: 'env-unreadable', line: 2, key: 'OPEN' });
  expect(() => setEnvValues({ A: 'x y' })).toThrow(fault);
  expect(home.read('.env')).toBe(`X=1\n${line}`);
});
