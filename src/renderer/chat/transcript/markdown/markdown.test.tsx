/*
 * Checks what a reader finally gets from an agent's text: the HTML drawn by `AgentMarkdown` and
 * the clipboard's text and HTML from `copiedAnswer`. The tables pair a text with the expected
 * result, for finished texts, for texts that still grow and for code that must stay untouched.
 * Some hostile sizes are only timed.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { copiedAnswer } from './copied-answer.ts';
import { AgentMarkdown } from './markdown.tsx';

/**
 * Draws a text as a model's, since its scope isn't empty, and returns what is inside the first
 * section's `div`.
 */
function drawn(text: string, grows = false): string {
  const { container } = render(
    <AgentMarkdown scope="answer" grows={grows}>
      {text}
    </AgentMarkdown>,
  );
  // Styles, tips and line breaks are removed to keep the expected HTML short. An expected value
  // therefore never has a line break, even where the text has one.
  return (container.firstElementChild?.innerHTML ?? '').replace(/ (?:style|data-tip)="[^"]*"|\n/g, '');
}

// In plain Markdown many of these stars, underscores and backslashes would be taken for emphasis
// or escapes and vanish from formulas, file patterns and paths.
test.each([
  '2*3*4 = 24, 2**10 = 1024, 3**2 = 9, A*B and C*D',
  '*.txt and *.md, and **/*.ts, src/*/a/*/b, 支持*.jpg、*.png格式',
  '~/my_project/__init__.py and __main__.py',
  String.raw`C:\Users\me\.ssh\_old, \\server\share\_x, %TEMP%\_y`,
  String.raw`\(a_{1}*b*c \, \{x\}\)`,
])('stays as it was written: %s', (text) => {
  expect(drawn(text)).toBe(`<p>${text}</p>`);
});

// Here the result departs from plain Markdown where models mean something else: "Text\n---" is a
// paragraph and a rule, not a heading, and items numbered 3 and 7 keep their numbers. Items that
// are all numbered 1 get no `value`, so the browser counts them. A text with U+FDD6 in it stands
// as written, in a `plain` paragraph.
test.each([
  [
    '**P**lan, un**believ**able, Python**3.12**版本, v2**重要**A',
    '<p><strong>P</strong>lan, un<strong>believ</strong>able, Python<strong>3.12</strong>版本, v2<strong>重要</strong>A</p>',
  ],
  ['*input*/*output*, src/*a*/*b*', '<p><em>input</em>/<em>output</em>, src/*a*/*b*</p>'],
  [String.raw`C:\\Users\\me \[1\]`, String.raw`<p>C:\Users\me [1]</p>`],
  [
    String.raw`\[
a_1 \\
+ b
\]`,
    String.raw`<p>\[<br>a_1 \\<br>+ b<br>\]</p>`,
  ],
  ['Text\n---\nmore', '<p>Text</p><hr><p>more</p>'],
  [
    '|a|\n|-|\n|1<br>2|\nEnd.',
    '<div class="table"><table><thead><tr><th>a</th></tr></thead><tbody><tr><td>1<br>2</td></tr></tbody></table></div><p>End.</p>',
  ],
  ['###1. Head\n#tag', '<h3>1. Head</h3><p>#tag</p>'],
  ['3. a\n7. b', '<ol start="3"><li value="3">a</li><li value="7">b</li></ol>'],
  [
    '1. a\n  - b\n    - c\n2. d',
    '<ol><li value="1">a<ul><li>b<ul><li>c</li></ul></li></ul></li><li value="2">d</li></ol>',
  ],
  [
    String.raw`Use \`grep '\[a_1'\`, \[ or \[api_client\] and **[P](https://a.ex/P_\(q_lang\))**`.replaceAll(
      '\\`',
      '`',
    ),
    String.raw`<p>Use <code>grep '\[a_1'</code>, [ or [api_client] and <strong><a href="https://a.ex/P_(q_lang)">P</a></strong></p>`,
  ],
  [
    String.raw`|a|b|
|-|-|
|\(\|x_1\|\)|2|`,
    String.raw`<div class="table"><table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>\(\|x_1\|\)</td><td>2</td></tr></tbody></table></div>`,
  ],
  ['\ufdd6 a_b_', '<p class="plain">\ufdd6 a_b_</p>'],
  [
    '- a\n  1. b\n    - c\n  2. d',
    '<ul><li>a<ol><li value="1">b<ul><li>c</li></ul></li><li value="2">d</li></ol></li></ul>',
  ],
  ['1. a\n 2. b', '<ol><li value="1">a</li><li value="2">b</li></ol>'],
  ['打开"https://a.example/b"或', '<p>打开"<a href="https://a.example/b">https://a.example/b</a>"或</p>'],
  ['[a]\n\n[a]: https://a.example/?q="b"', '<p><a href="https://a.example/?q=%22b%22">a</a></p>'],
  ['[a](C:/work/a.ts) [b](file:///work/b.ts)', '<p><a href="C:/work/a.ts">a</a> <a href="/work/b.ts">b</a></p>'],
  ['1. a\n1. b', '<ol><li>a</li><li>b</li></ol>'],
  ['<a>\n  <b>\n\nH<sub>2</sub>', '<p class="plain">&lt;a&gt;  &lt;b&gt;</p><p>H&lt;sub&gt;2&lt;/sub&gt;</p>'],
])('is read as it was meant: %s', (text, expected) => {
  expect(drawn(text)).toBe(expected);
});

// A sign at the end may be half of something still to come. An opening one without words is left
// out, an open one with words is closed, and a table's head waits for its rule. "Text\n-" would
// otherwise turn into a heading for a moment. The stars in "2 ** 3" have blanks on both sides,
// can't open anything and stay.
test.each([
  ['a **', '<p>a</p>'],
  ['a **b*', '<p>a <strong>b</strong></p>'],
  ['a **b** `', '<p>a <strong>b</strong></p>'],
  ['a **b `c', '<p>a <strong>b <code>c</code></strong></p>'],
  ['see [docs](https://a.ex', '<p>see docs</p>'],
  ['Text\n-', '<p>Text</p>'],
  ['2 ** 3', '<p>2 ** 3</p>'],
  ['Text\n\n| a | b |\n|--', '<p>Text</p>'],
])('while it grows, no sign flashes: %s', (text, expected) => {
  expect(drawn(text, true)).toBe(expected);
});

/**
 * Each line resembles something that is rewritten outside of code: a heading, a rule, a table, a
 * formula, a path or an open emphasis. The empty line and the tab have to survive too.
 */
const CODE = ['x: 1', '---', '##y', '|a|', 'b', '', '= 1\tz', String.raw`\[a_1 C:\_b **`];

test.each<[string, string[]]>([
  ['in a fence', ['```', ...CODE, '```']],
  ['with line ends of Windows', ['```\r', ...CODE.map((line) => `${line}\r`), '```']],
  ['indented', ['Text', '', ...CODE.map((line) => `    ${line}`)]],
  ['that begins beside an item’s mark', ['- ```', ...CODE.map((line) => `  ${line}`), '  ```']],
  ['further left than its fence', ['1. a', '  - b', '  ```', ...CODE, '  ```']],
  ['below a nested item, after a tab', ['1. a', '  - b', '    ```', ...CODE.map((line) => `\t${line}`), '    ```']],
])('code %s stays as it was written', (_, lines) => {
  // `drawn` isn't used here, as it removes the line breaks that this test is about.
  const { container } = render(<AgentMarkdown scope="answer">{lines.join('\n')}</AgentMarkdown>);
  // Comparing the whole list also proves that there is exactly one block of code, with nothing
  // split off or added.
  expect(Array.from(container.querySelectorAll('pre'), (code) => code.textContent)).toEqual([CODE.join('\n')]);
});

// The first text has 400,000 characters without a blank. Time that grows with the square of the
// length, or doubles with each open bracket, would go far beyond the limit.
test.each([
  ['an endless address', `![](data:image/png,a)${'www.'.repeat(100_000)}`],
  ['a link that never ends', `[a](${'(ab'.repeat(20)} x`],
  ['empty lines', `${'\n'.repeat(100_000)}a`],
])('%s is read in time', (_, text) => {
  const began = performance.now();
  drawn(text, true);
  // The limit is wide so that a slow machine passes; it catches runaway reading, not small delays.
  expect(performance.now() - began).toBeLessThan(10_000);
});

// Each row has the Markdown, the plain text and the HTML. In plain text a link's address follows
// in brackets and table cells are parted by tabs. The picture from the web becomes a link named
// after its file, and the link to "javascript:" keeps just its word.
test.each([
  [
    '## Plan\n\nDear **Mr Wang**,\nsee [it](https://a.example/p).',
    'Plan\n\nDear Mr Wang,\nsee it (https://a.example/p).',
    '<h2>Plan</h2><p>Dear <strong>Mr Wang</strong>,<br>see <a href="https://a.example/p">it</a>.</p>',
  ],
  [
    '3. a\n   - b\n   - [x] c\n\n   ```py\n   def f():\n     pass\n   ```\n7. d',
    '3. a\n   - b\n   - ☑ c\ndef f():\n  pass\n7. d',
    '<ol start="3"><li value="3"><p>a</p><ul><li>b</li><li>☑ c</li></ul><pre><code>def f():  pass</code></pre></li><li value="7"><p>d</p></li></ol>',
  ],
  [
    '|a|b|\n|-|-|\n|`1`|/tmp/x.pdf|',
    'a\tb\n1\t/tmp/x.pdf',
    '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td><code>1</code></td><td>/tmp/x.pdf</td></tr></tbody></table>',
  ],
  [
    '```py\n  if a < b:\n\n    **c**\n```',
    '  if a < b:\n\n    **c**',
    '<pre><code>  if a &#60; b:    **c**</code></pre>',
  ],
  [
    '![x](https://a.example/x.png) <img src=x onerror=y> [z](javascript:z)',
    'x.png (https://a.example/x.png) <img src=x onerror=y> z',
    '<p><a href="https://a.example/x.png">x.png</a> &#60;img src=x onerror=y&#62; z</p>',
  ],
])('%j is copied as it is shown', (written, text, html) => {
  // Line breaks are removed from the HTML alone, which is why the code in its `pre` seems to run
  // together; in the plain text they are compared.
  const copied = copiedAnswer(written);
  expect([copied.text, copied.html?.replaceAll('\n', '')]).toEqual([text, html]);
});
