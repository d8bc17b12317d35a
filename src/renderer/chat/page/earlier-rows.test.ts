import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../rows/index.ts';
import type { StoredRows } from '../runs/index.ts';
import { createTranscript } from '../transport/index.ts';
import { createEarlierRows } from './earlier-rows.ts';

test('all earlier rows come once, whoever asks for them, and after a failure the rest', async () => {
  const row = (id: string): ChatMessage => ({ id, role: 'user', content: id });
  const transcript = createTranscript([row('c')]);
  const first = vi.fn<() => Promise<StoredRows>>(async () => ({ rows: [row('a')] }));
  first.mockRejectedValueOnce(new Error('busy'));
  const turn = { current: { startIndex: 1 } } as Parameters<typeof createEarlierRows>[1];
  const earlier = createEarlierRows(transcript, turn, async () => ({ rows: [row('b')], earlier: first }));
  const [one, other] = await Promise.allSettled([earlier.read(), earlier.read()]);
  expect([one.status, other.status]).toEqual(['rejected', 'rejected']);
  await earlier.read();
  expect(transcript.rows().map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  expect(turn.current?.startIndex).toBe(3);
});
