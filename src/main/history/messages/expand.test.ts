/*
 * Checks what single stored rows become in the history, and that the SQL expression for tool
 * outcomes agrees with the rule in TypeScript. The first tests fill up a partial row with defaults
 * and expand it. The last one puts the same tools and results through an in-memory SQLite and
 * through `extractToolOutcome`, and compares the answers pair by pair.
 */
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { extractToolOutcome } from '../../../shared/chat/tool-outcome.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';
import { structured } from '../engine-store.fixture.ts';
import { TOOL_OUTCOME_SQL } from '../sql/index.ts';
import { expandRowsToHistory } from './expand.ts';
import type { StoredMessageRow } from './row.ts';

/**
 * The kind has to be null and not merely missing: a summary of compacted turns is recognised only
 * when it is exactly null.
 */
const empty = { display_kind: null, display_metadata: null, tool_call_id: null, tool_calls: null, tool_name: null };
const none = { reasoning: null, reasoning_content: null, reasoning_details: null };
/**
 * The row's id 7 returns in the expected items, as in "db-7-0". The session id isn't empty, so
 * tool results go through paging.
 */
const expand = (row: Partial<StoredMessageRow>): HistoryItem[] =>
  expandRowsToHistory([{ id: 7, role: 'user', content: null, timestamp: 1, ...empty, ...none, ...row }], 's');

/**
 * The marks are numbered from 1, whatever the count says: a third mark in a batch of 2 reads "TASK
 * 3/2". That lets a text hold more results than it announces.
 */
const batch = (count: number, ...marks: string[]) =>
  `[ASYNC DELEGATION BATCH COMPLETE — deleg_a-1]\nA background fan-out of ${count} subagent(s) you dispatched earlier has finished.` +
  marks.map((mark, n) => `\n--- ${mark} TASK ${n + 1}/${count}`).join('');
/**
 * One of three tasks has failed, so 2 completed ones just fit, while 3 would make 4 results for 3
 * tasks.
 */
const counts = (completed_count: number) =>
  JSON.stringify({ delegation_id: 'd', task_count: 3, completed_count, failed_count: 1 });
const compaction = '[CONTEXT COMPACTION — REFERENCE ONLY] Earlier turns were compacted: …';
const done = (completedCount: number, failedCount: number) => ({
  content: '',
  delegationCompletion: { completedCount, failedCount },
});

// Several rows come in pairs that differ in little but the kind or the tool, to show what decides:
// the batch text is a batch without a kind but plain speech with a voice kind, and the summary is
// an ordinary message once its kind is '' in place of null. Of the three tool calls the one
// without a name is dropped, and `call_id` goes before `id`.
test.each<[string, Partial<StoredMessageRow>, object[]]>([
  ['an empty message', { content: '' }, []],
  ['an internal prompt', { content: 'go on', display_kind: 'auto_continue' }, []],
  ['a model switch', { content: 'x', display_kind: 'model_switch' }, []],
  ['a hidden answer', { role: 'assistant', content: 'x', reasoning: 'y', display_kind: 'hidden' }, []],
  ['a blank notification', { content: ' \n', display_kind: 'process_notification' }, []],
  [
    'a notification',
    { content: ' x\n', display_kind: 'process_notification' },
    [{ kind: 'process_notification', content: ' x\n' }],
  ],
  [
    'a batch',
    { content: 'secret', display_kind: 'async_delegation_complete', display_metadata: counts(2) },
    [done(2, 1)],
  ],
  ['a batch that old engines tell of', { content: batch(2, '✓', '✓', '✓', '✗') }, [done(2, 0)]],
  [
    'that text said aloud',
    { content: batch(2), display_kind: 'realtime_voice' },
    [{ spoken: true, content: batch(2) }],
  ],
  ['a summary', { content: compaction }, [{ kind: 'context_compaction' }]],
  ['that text from the user', { content: compaction, display_kind: '' }, [{ kind: 'user' }]],
  [
    'calls without an answer',
    {
      role: 'assistant',
      content: '',
      reasoning_details: '[{"thinking":"a"},{"text":"b"}]',
      tool_calls: JSON.stringify([
        { id: 'c1', function: { name: 'read_file', arguments: '{"path":"src/a.ts"}' } },
        { id: 'c2', call_id: 'k2', function: { name: 'terminal', arguments: 'ls -' } },
        { function: {} },
      ]),
    },
    [
      { kind: 'reasoning', text: 'a\n\nb' },
      { kind: 'tool_call', id: 7, callId: 'c1', displayTarget: 'a.ts', args: '{\n  "path": "src/a.ts"\n}' },
      { kind: 'tool_call', id: 7, callId: 'k2', args: 'ls -' },
    ],
  ],
  [
    'a failed tool',
    { role: 'tool', tool_name: 'browser_click', content: '{"success":false}' },
    [{ outcome: 'failed' }],
  ],
  [
    'the same from the terminal',
    { role: 'tool', tool_name: 'terminal', content: '{"success":false}' },
    [{ kind: 'tool_result' }],
  ],
  [
    'images and texts',
    {
      content: structured([
        'a',
        { type: 'TEXT', text: 'b' },
        '',
        { type: 'input_image', image_url: 'data:image/png;base64,AA' },
      ]),
    },
    [{ content: 'a\n\nb', attachments: [{ id: 'db-7-0', name: 'image.png', mime: 'image/png' }] }],
  ],
])('%s', (_, row, items) => {
  const expanded = expand(row);
  // The table names only the fields that matter to a case; others may hold anything.
  expect(expanded).toMatchObject(items);
  expect(expanded).toHaveLength(items.length);
});

test('a batch whose counts contradict each other shows without them', () => {
  const [item] = expand({ content: 'secret', display_kind: 'async_delegation_complete', display_metadata: counts(3) });
  // `toEqual` and not `toMatchObject`, so that counts left on the item would fail the test. The
  // engine's text must stay hidden even though the metadata is refused.
  expect(item).toEqual({ kind: 'user', id: 7, timestamp: 1, content: '' });
});

test('a voice reply keeps its pieces only while they are its text', () => {
  const pieces = [
    { start: 0, end: 5, text: 'Hel', state: 'confirmed', extra: 1 },
    { start: 5, end: 9, text: 'lo', state: 'unconfirmed' },
  ];
  const reply = (content: string) =>
    expand({
      role: 'assistant',
      content,
      display_kind: 'realtime_voice_interrupted',
      display_metadata: JSON.stringify({ voice_playback: pieces }),
    });
  // "Hel" and "lo" join to the whole reply. With "Hello!" they fall short of it, so the pieces go,
  // but the mark of the interruption stays.
  expect(reply('Hello')).toMatchObject([{ interrupted: true, voicePlayback: [{ text: 'Hel' }, { text: 'lo' }] }]);
  expect(reply('Hello!')).toMatchObject([{ interrupted: true, voicePlayback: undefined }]);
});

test('the store finds the same tool failures as the rule', () => {
  const db = new DatabaseSync(':memory:');
  // The inner SELECT supplies the columns that the expression reads, so no messages table is
  // needed.
  const inStore = db.prepare(
    `SELECT ${TOOL_OUTCOME_SQL} AS outcome FROM (SELECT 'tool' AS role, ? AS tool_name, ? AS content)`,
  );
  // A result of reading a file with every field in place; each entry of `changes` alters at most
  // one of them.
  const file = {
    content: '',
    total_lines: 0,
    file_size: 0,
    truncated: false,
    is_binary: false,
    is_image: false,
    error: 'gone',
  };
  const changes = [
    {},
    { error: ' \u3000\ufeff' },
    { error: 1 },
    { total_lines: -1 },
    { total_lines: 1.5 },
    { is_image: 0 },
    { content: null },
  ];
  // Seven variants of the file result and eight others, among them text that isn't JSON and JSON
  // that isn't an object.
  const results = [
    ...changes.map((change) => JSON.stringify({ ...file, ...change })),
    ...[
      '{"success":false}',
      '{"success":"false"}',
      '{"success":null}',
      '[{"success":false}]',
      'false',
      'oops',
      '',
      structured([{ success: false }]),
    ],
  ];
  let failures = 0;
  for (const tool of ['read_file', 'browser_click', 'vision_analyze', 'terminal']) {
    for (const result of results) {
      // The rule gives undefined where SQLite gives NULL, which arrives as null.
      const rule = extractToolOutcome(tool, result) ?? null;
      // Tool and result stand on both sides so that a mismatch names the pair it came from.
      expect([tool, result, inStore.get(tool, result)?.outcome]).toEqual([tool, result, rule]);
      if (rule) failures++;
    }
  }
  // 3 of the 4 × 15 = 60 pairs. Without this the test would also pass if both sides found no
  // failure at all.
  expect(failures).toBe(3);
});
