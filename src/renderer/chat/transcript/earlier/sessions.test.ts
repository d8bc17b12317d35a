/*
 * Checks how rows of earlier sessions are joined above a live transcript, against a stubbed bridge
 * whose slices are used up as they are read. The first test steps back session by session until
 * nothing is left, then empties the chat. The second holds `readAll` open, so that two requests
 * for everything overlap while the live rows still change.
 */
import { expect, test, vi } from 'vitest';
import type { EarlierSlice, HistoryItem } from '../../../../shared/history/items.ts';
import type { ChatMessage } from '../../rows/index.ts';
import { createTranscript } from '../../transport/index.ts';
import { createShownTranscript } from './sessions.ts';

const user = (id: number, content: string): HistoryItem => ({ kind: 'user', id, content, timestamp: id });
const answer = (id: number, content: string): HistoryItem => ({ kind: 'assistant', id, content, timestamp: id });
/**
 * Item ids come back as row ids: user 5 becomes `db-5`, and summary 4 becomes `db-cc-4`.
 */
const summary = (id: number): HistoryItem => ({ kind: 'context_compaction', id, content: 'sum', timestamp: id });

test('earlier sessions stand above the summary, each turn once, and never in the transcript', async () => {
  // Keyed by the session that is asked about, so `third` yields rows of `second`. Its first slice
  // has `earlier`, which makes the reader fetch the next one and put it in front.
  const slices: Record<string, (EarlierSlice | null)[]> = {
    third: [
      { sessionId: 'second', items: [answer(6, 'b'), user(7, 'run')], earlier: { id: 6, time: 6, imageRoom: 0 } },
      { sessionId: 'second', items: [summary(4), user(5, 'b?')] },
    ],
    second: [{ sessionId: 'first', items: [user(1, 'a?'), answer(2, 'a')] }],
    first: [null],
  };
  vi.stubGlobal('ostrelAPI', { getEarlierSessionSlice: async (id: string) => slices[id]?.shift() });
  const rows: ChatMessage[] = [
    { id: 'db-cc-8', role: 'agent', kind: 'context_compaction', content: 'sum' },
    { id: 'db-9', role: 'user', content: 'run' }, // It ran during the compression.
    { id: 'db-10', role: 'agent', content: 'done' },
  ];
  const transcript = createTranscript(rows);
  const shown = createShownTranscript(transcript, 'third');
  const ids = () => shown.rows().map(({ id }) => id);

  await shown.showEarlier('default');
  const second = ['db-cc-4', 'db-5', 'db-6'];
  // User item 7 repeats the live `run` of `db-9`, so it is left out. The rows now begin with
  // summary 4, so there is still more to ask for.
  expect([ids(), shown.isSummedUp()]).toEqual([[...second, 'db-cc-8', 'db-9', 'db-10'], true]);
  await shown.showEarlier('default');
  expect([ids().slice(0, 3), shown.isSummedUp()]).toEqual([['db-1', 'db-2', 'db-cc-4'], false]);
  expect(transcript.rows()).toBe(rows);
  // This asks for what came before `first` and gets null, which sets `ended` and leaves the rows
  // alone.
  await shown.showEarlier('default');
  expect(shown.earlier.get().ended).toBe(true);

  // With no first row left to match the remembered summary `db-cc-8`, the earlier rows vanish too.
  transcript.update(() => []);
  expect(ids()).toEqual([]);
});

test('whoever wants all of it waits until all is there, and two at once read nothing twice', async () => {
  const slices = [{ sessionId: 'first', items: [user(1, 'a?'), answer(2, 'a')] }, null];
  vi.stubGlobal('ostrelAPI', { getEarlierSessionSlice: async () => slices.shift() });
  const transcript = createTranscript([{ id: 'db-10', role: 'agent', content: 'end' }]);
  const rest = Promise.withResolvers<void>();
  const shown = createShownTranscript(transcript, 'second', () => rest.promise);
  // Both calls wait in `readAll`. The transcript doesn't begin with a summary yet, so a check made
  // before that wait would end at once and show nothing earlier.
  const all = [shown.showAllEarlier('default'), shown.showAllEarlier('default')];
  transcript.update((rows) => [{ id: 'db-cc-8', role: 'agent', kind: 'context_compaction', content: 'sum' }, ...rows]);
  rest.resolve();
  await Promise.all(all);
  expect(shown.rows().map(({ id }) => id)).toEqual(['db-1', 'db-2', 'db-cc-8', 'db-10']);
});
