/*
 * Renders undrawn units as plain text and compares it with what a reader would see, so that the
 * browser's search matches.
 */
import { render } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../rows/index.ts';
import { PlainUnits } from './plain-units.tsx';
import { timelineUnits } from './units.ts';

test('the browser finds words as they read once they are drawn, and all of them', () => {
  // 15,000 characters in one line, far over the limit up to which Markdown is removed, so it must
  // come through unshortened.
  const long = 'word '.repeat(3000);
  const answer = `There **is** one:\n\n- \`first\`\n\n\`\`\`py\ndef __init__(*args): # **no** emphasis\n\`\`\`\n${long}end`;
  const rows: ChatMessage[] = [
    { id: 'q', role: 'user', content: 'Is **there**?' },
    { id: 'a', role: 'agent', content: answer },
  ];
  const { container } = render(<PlainUnits units={timelineUnits(rows, true).units} />);
  const texts = [...container.querySelectorAll('p')].map((it) => it.textContent);
  expect(texts[0]).toBe('Is **there**?');
  // The fences go, but the code between them keeps its underscores and asterisks.
  expect(texts[1]).toBe(`There is one:\n\nfirst\n\ndef __init__(*args): # **no** emphasis\n\n${long}end`);
});
