/*
 * Checks pairing, state, reason, target and label text as the tool-step.ts beside it computes
 * them. Rows are built by two factories with defaults that each case overrides, and reasons are
 * compared as keys, not as translated text.
 */
import { expect, test } from 'vitest';
import type { ToolRow } from './layout.ts';
import { pairToolSteps, safeText, stepReason, stepState, stepTarget } from './tool-step.ts';

/**
 * Without a status in more, the call has none, which stepState reads as unknown until a result
 * comes.
 */
const call = (callId: string, more: object = {}): ToolRow => ({
  id: `call-${callId}`,
  role: 'agent',
  kind: 'tool_call',
  callId,
  name: 'web_search',
  args: '{"query":"weather"}',
  ...more,
});
const result = (callId: string, more: object = {}): ToolRow => ({
  id: `result-${callId}`,
  role: 'agent',
  kind: 'tool_result',
  callId,
  name: 'web_search',
  content: 'ok',
  ...more,
});

test('results find their calls, also those that came first or alone', () => {
  // Steps keep the place where their callId first appeared: "late" leads through its result,
  // though its call comes third.
  const steps = pairToolSteps([result('late'), call('a', { status: 'running' }), call('late'), result('alone')]);
  expect(steps.map((step) => [step.call.id, step.result?.id, stepState(step), stepTarget(step)])).toEqual([
    ['call-late', 'result-late', 'returned', 'weather'],
    ['call-a', undefined, 'running', 'weather'],
    ['orphan-result-alone', 'result-alone', 'returned', ''],
  ]);
});

// A failed outcome on the result is asked for before the completed status, so the last case
// doesn't count as returned.
test.each<[string, ToolRow[], string]>([
  ['stored without its result', [call('a')], 'unknown'],
  ['nobody watched its end', [call('a', { status: 'running', observationEnded: true })], 'unknown'],
  ['returned a failure', [call('a', { status: 'completed' }), result('a', { outcome: 'failed' })], 'failed'],
])('%s', (_, rows, state) => expect(pairToolSteps(rows).map(stepState)).toEqual([state]));

// The terminal's "timeout" stays a general failure because its tool isn't one that
// supportsToolOutcome accepts; the browser reason is left for errors that match no earlier
// pattern.
test.each([
  ['read_file', '{"error":"ENOENT: a.txt"}', 'reason.missing'],
  ['browser_click', '{"success":false,"error":"Timed out"}', 'reason.timeout'],
  ['browser_click', '{"success":false,"error":"no such element"}', 'reason.browser'],
  ['terminal', '{"error":"timeout"}', 'reason.failed'],
  ['browser_click', 'not a record', 'reason.failed'],
])('why %s failed with %s', (name, content, reason) => {
  // The call has no status here: the result's outcome alone makes the step fail, without which
  // stepReason would give undefined.
  const [step] = pairToolSteps([call('a', { name }), result('a', { name, content, outcome: 'failed' })]);
  expect(step && stepReason(step)).toBe(reason);
});

test.each([
  ['token: abc123 and more', 'token=… and more'],
  ['use Bearer xyz', 'use Bearer …'],
  ['key sk-abc-def', 'key …'],
  ['see https://u:p@example.org/a?b=c now', 'see example.org now'],
  ['a\u202eb\nc', 'a b c'],
  ['x'.repeat(130), `${'x'.repeat(119)}…`],
])('label of %j', (text, label) => expect(safeText(text)).toBe(label));
