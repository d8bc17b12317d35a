/*
 * Checks pairs of Markdown and the exact line to be spoken, covering tables, code, links, emoji
 * and line breaks.
 */
import { beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { sanitizeTextForSpeech } from './sanitize.ts';

beforeAll(() => void setLocale('zh-CN'));

// Two dashes make no delimiter row, so that text stays.
test.each([
  ['| a | b |\n|---|:---:|\n| 1 | 2 |', ''],
  ['| a |\r\n|---|\r\n| 1 |\r\nafter', 'after'],
  ['> a | b\n> --- | ---\n> 1 | 2\nc | d', 'c | d'],
  ['a | b\n-- | --', 'a | b -- | --'],
  ['a \\| b | c\n--- | ---', ''],
  ['a \\\\| b | c\n--- | ---', 'a \\\\| b | c --- | ---'],
  ['    a | b\n    --- | ---', 'a | b --- | ---'],
  ['看：```js\nlet a\n```好 ```open', '看：（此处省略一段代码）好 （此处省略一段代码）'],
  ['See [the page](https://a.b/c) or `run_it`', 'See the page or runit'],
  ['见 https://a.b/c，然后继续', '见 （链接），然后继续'],
  ['Thinking: **Yes** 👍🏽 indeed', 'Yes indeed'],
  ['## 标题\n\n第一段\n接着。\n\n完', '标题。第一段接着。 完'],
  ['- one\ntwo hy-\nphen\n\nnext', 'one two hyphen. next'],
])('%j is read as %j', (markdown, spoken) => {
  expect(sanitizeTextForSpeech(markdown)).toBe(spoken);
});
