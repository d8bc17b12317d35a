/*
 * Pins how loosely shaped tool records become uniform chat events, and how the helpers for file
 * names and truncation warnings read their input. Payloads go straight into pure functions, so the
 * cases share no state and can run in any order.
 */
import { expect, test } from 'vitest';
import { parseContextFileTruncation } from './context-file-warning.ts';
import { fileToolTarget } from './file-tool-target.ts';
import { chatToolEventFromPayload, engineToolEvent } from './tool-event.ts';

test('a tool record of the API stream', () => {
  // An unknown status such as "done" counts as running, and without an id the call id is joined
  // from name and label.
  expect(chatToolEventFromPayload({ label: 'Look', status: 'done' })).toEqual({
    callId: 'Look:Look',
    hasStableCallId: false,
    name: 'Look',
    label: 'Look',
    status: 'running',
  });
  // The status stays "completed"; only `success: false` inside the result text sets `outcome`.
  const failed = { tool: 'browser_click', tool_call_id: 'c', status: 'completed', result: '{"success":false}' };
  expect(chatToolEventFromPayload(failed)).toMatchObject({ callId: 'c', hasStableCallId: true, outcome: 'failed' });
});

test('a tool event of the engine’s socket', () => {
  // `error` outweighs the "completed" status, the negative duration is dropped, and the empty
  // summary is kept.
  const payload = {
    name: 'patch',
    args: { path: 'a\\b.ts' },
    duration_s: -1,
    summary: '',
    error: 'no',
    status: 'completed',
  };
  expect(engineToolEvent({ type: 'tool.complete', session_id: 's', payload })).toEqual({
    callId: 's:patch',
    hasStableCallId: false,
    name: 'patch',
    label: 'patch',
    status: 'failed',
    phase: 'complete',
    args: '{"path":"a\\\\b.ts"}',
    displayTarget: 'b.ts',
    resultSummary: '',
  });
  expect(engineToolEvent({ type: 'tool.start' })).toMatchObject({ callId: 'gateway:tool', phase: 'start' });
  expect(engineToolEvent({ type: 'tool.progress' })).toBeUndefined();
});

// Long names end at 120 characters, 119 plus the ellipsis; arguments given as JSON text yield no
// name.
test.each<[unknown, string | undefined]>([
  [{ path: 'src/lib/' }, 'lib'],
  [{ path: '/' }, undefined],
  [{ path: `/x/${'n'.repeat(200)}` }, `${'n'.repeat(119)}…`],
  [{ path: 'dir/token=abc.txt' }, 'token=…'],
  [{ path: 'a\u202egpj.exe' }, 'a gpj.exe'],
  ['{"path":"a.ts"}', undefined],
])('the file of %o is shown as %s', (args, name) => {
  expect(fileToolTarget('read_file', args)).toBe(name);
  expect(fileToolTarget('terminal', args)).toBeUndefined();
});

test('the warning of a context file that is too long is read, and nothing else', () => {
  const warning = 'note: Context file AGENTS.md TRUNCATED: 25000 chars exceeds limit of 20000 …';
  const truncation = { filename: 'AGENTS.md', actualChars: 25000, limitChars: 20000 };
  expect(parseContextFileTruncation(warning)).toEqual(truncation);
  expect(parseContextFileTruncation('Context file AGENTS.md')).toBeUndefined();
});
