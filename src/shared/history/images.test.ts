import { expect, test } from 'vitest';
import { parseHistoryImageEnvelope } from './images.ts';

const path = (n: number) => `/home/me/.ostrel/images/upload_20260101_120000_${n}.png`;

test.each<[string, string, object | undefined]>([
  [
    'at the end',
    `Look\r\n@image:${path(1)}\n@image:${path(2)}\n[image]\n\n`,
    { caption: 'Look', paths: [path(1), path(2)] },
  ],
  ['alone', `@image:${path(1)}`, { caption: '', paths: [path(1)] }],
  [
    'in quotes, with blanks',
    `@image:"C:\\My Files\\images\\clip_20260101_120000_1.BMP" `,
    { paths: ['C:\\My Files\\images\\clip_20260101_120000_1.BMP'] },
  ],
  ['with blanks, but bare', '@image:/my home/images/upload_20260101_120000_1.png', undefined],
  ['relative', '@image:images/upload_20260101_120000_1.png', undefined],
  ['of another name', '@image:/home/me/images/passport.png', undefined],
  ['inside a code block', `Write\n\`\`\`\n@image:${path(1)}`, undefined],
  ['after a code block', `\`\`\`\nx\n\`\`\`\`\n@image:${path(1)}`, { paths: [path(1)] }],
  ['cut off by a blank line', `@image:${path(1)}\n\n[image]`, undefined],
])('image lines %s', (_, content, envelope) => {
  const parsed = parseHistoryImageEnvelope(content);
  if (envelope) expect(parsed).toMatchObject(envelope);
  else expect(parsed).toBeUndefined();
});
