/*
 * Checks that `project` can add the instruction to a YAML text and take it out again without a
 * trace. Each table row goes through on, on again and off, and must end as the very text it began
 * with. The later tests cover prompts changed by hand in between and shapes that are refused.
 */
import { expect, test } from 'vitest';
import { openYaml } from '../../shared-files/index.ts';
import { instruction, project } from './reasoning-prompt.ts';

const promptOf = (text: string) => openYaml(text).get('agent.system_prompt');

// The third column is the prompt as parsed after switching on. A blank line comes before the
// instruction only when the old text doesn't end in a line break: "Be brief" gets one, "One two\n"
// doesn't.
test.each<[name: string, text: string, prompt: unknown]>([
  ['an empty file', '', instruction],
  ['no block, no last line end', 'a: 1 # c', instruction],
  ['a bare header', 'agent: # c\n  # max_turns: 3\nb: 1\n', instruction],
  ['empty braces', 'agent: {}\n', instruction],
  ['other settings', 'agent:\r\n    max_turns: 3 # c\r\n\r\nb: 1\r\n', instruction],
  ['null', 'agent:\n  system_prompt: null\n', instruction],
  ['an empty text', "agent:\n  system_prompt: ''\n", instruction],
  ['bare words', 'agent:\n  system_prompt: Be brief # c\n', `Be brief\n\n${instruction}`],
  ['single quotes', "agent:\n  system_prompt: 'It''s\n    so'\n", `It's so\n\n${instruction}`],
  ['double quotes', 'agent: {system_prompt: "\\u4f60"}\n', `你\n\n${instruction}`],
  ['lines', 'agent:\n  system_prompt: | # c\n     One\n\n       two\n\nb: 1\n', `One\n\n  two\n${instruction}`],
  ['lines without an end', 'agent:\r\n  system_prompt: |-\r\n    One\r\n', `One\n\n${instruction}`],
  ['kept lines', 'agent:\n  system_prompt: |+\n    One\n\nb: 1\n', `One\n\n${instruction}`],
  ['folded lines', 'agent:\n  system_prompt: >\n    One\n    two\n  x: 1\n', `One two\n${instruction}`],
  ['a list', 'agent:\n  system_prompt:\n  - One # c\n', ['One', instruction]],
  ['a list on one line', 'agent:\n  system_prompt: [One]\n', ['One', instruction]],
  ['an empty list', 'agent:\n  system_prompt: [] # c\n', [instruction]],
])('on and off leaves the file byte for byte as it was: %s', (_, text, prompt) => {
  const on = project(text, 'us', true);
  expect(promptOf(on)).toEqual(prompt);
  // The marker's digest still matches, so a second run adds nothing.
  expect(project(on, 'us', true)).toBe(on);
  expect(project(on, 'us', false)).toBe(text);
});

test('a prompt that the user has edited since is theirs', () => {
  const on = project('agent:\n  system_prompt: |\n    One\n', 'us', true);
  // The edit breaks the digest while the instruction is still there, so there is no telling what
  // to take out.
  expect(() => project(on.replace('One', 'Two'), 'us', false)).toThrow('ownership');
  expect(() => project(on, 'others', false)).toThrow('ownership');
  // With the instruction gone, only the marker is dropped and the user's "Two" stays.
  const without = on.replace(instruction, 'Two');
  expect(project(without, 'us', false)).toBe('agent:\n  system_prompt: |-\n    One\n    Two\n');
  expect(promptOf(project(without, 'us', true))).toBe(`One\nTwo\n\n${instruction}`);
  // An instruction without a marker counts as the user's own: it is neither doubled nor removed.
  const byHand = `agent:\n  system_prompt: ${instruction}\n`;
  expect([project(byHand, 'us', true), project(byHand, 'us', false)]).toEqual([byHand, byHand]);
});

test.each([
  ['- a\n', 'mapping'],
  ['agent: 3\n', 'mapping'],
  ['agent: {system_prompt: [1]}\n', 'prompt'],
])('refused: %j', (text, code) => {
  expect(() => project(text, 'us', true)).toThrow(code);
});
