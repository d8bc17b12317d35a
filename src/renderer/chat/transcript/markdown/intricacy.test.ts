/*
 * Checks each limit of `isTooIntricate` with text that goes beyond it, and ordinary long texts
 * that must pass.
 */
import { expect, test } from 'vitest';
import { isTooIntricate } from './intricacy.ts';

// The wide table has 900 columns, so its rule and 22 short rows already exceed 20,000 cells. Marks
// inside the fence don't count.
test.each<[string, string, boolean]>([
  ['quotes in quotes', `${'>'.repeat(9000)} x`, true],
  ['lists in lists', `${'- '.repeat(5000)}x`, true],
  ['brackets in brackets', `${'[\n'.repeat(9000)}a${']'.repeat(9000)}`, true],
  ['code that never ends', '\\`` '.repeat(5000), true],
  ['a wide table of short rows', `${'|a'.repeat(900)}|\n${'|-'.repeat(900)}|\n${'|x\n'.repeat(900)}`, true],
  ['an endless list', '- item\n'.repeat(7000), true],
  ['a long table', `|a|b|\n|-|:-:|\n${'|**a**|[b](c_d)|\n'.repeat(1000)}`, false],
  ['a long list', '    - **a** [b](c_d)\n'.repeat(1000), false],
  ['code', `\`\`\`\n${'a[b_c] * '.repeat(3000)}\n${'>'.repeat(99)}\n\`\`\``, false],
])('%s', (_, block, intricate) => expect(isTooIntricate(block)).toBe(intricate));
