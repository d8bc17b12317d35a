/*
 * Checks a step's way from raw rows to its label: pairing, state, reason, target, cleaned text and
 * the summary of a group. The rows come from two small factories, and the summaries go through the
 * real English texts, so a changed translation can fail them too.
 */
import { expect, test } from 'vitest';
import { translate, type Values } from '../../../../shared/i18n/index.ts';
import type { ToolRow } from '../list/units.ts';
import { groupSummary, presentTool } from './present.ts';
import { safeText } from './safe-text.ts';
import { toolTarget } from './target.ts';
import { pairToolSteps, stepReason, stepState } from './tool-step.ts';

/**
 * Fields in more come last and win. No status is set by default, so a call without a result counts
 * as unknown, not as running.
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
  const steps = pairToolSteps([result('late'), call('a', { status: 'running' }), call('late'), result('alone')]);
  expect(steps.map((step) => [step.call.id, step.result?.id, stepState(step), toolTarget(step.call)])).toEqual([
    ['call-late', 'result-late', 'returned', 'weather'],
    ['call-a', undefined, 'running', 'weather'],
    ['orphan-result-alone', 'result-alone', 'returned', ''],
  ]);
});

// The refused call is also marked failed and has a result, so this case holds the order in which
// readState asks: denied comes before failed. In the last case the failed outcome outweighs a
// completed status.
test.each<[string, ToolRow[], string]>([
  ['stored without its result', [call('a')], 'unknown'],
  ['nobody watched its end', [call('a', { status: 'running', observationEnded: true })], 'unknown'],
  ['the user refused it', [call('a', { status: 'failed', denied: true }), result('a')], 'denied'],
  [
    'returned a failure',
    [call('a', { name: 'read_file', status: 'completed' }), result('a', { outcome: 'failed' })],
    'failed',
  ],
])('%s', (_, rows, state) => expect(pairToolSteps(rows).map(stepState)).toEqual([state]));

// The terminal error would match the timeout pattern, but it isn't accepted as a reported error
// for that tool, so only the general reason is left. Text that isn't a record ends the same way.
test.each([
  [
    'read_file',
    '{"error":"ENOENT","content":"","total_lines":0,"file_size":0,"truncated":false,"is_binary":false,"is_image":false}',
    'reason.missing',
  ],
  ['browser_click', '{"success":false,"error":"Timed out"}', 'reason.timeout'],
  ['browser_click', '{"success":false,"error":"no such element"}', 'reason.browser'],
  ['terminal', '{"error":"timeout"}', 'reason.failed'],
  ['browser_click', 'not a record', 'reason.failed'],
])('why %s failed with %s', (name, content, reason) => {
  // The failed status on the call makes every case fail whatever its tool; a result's outcome
  // alone counts only for tools that supportsToolOutcome accepts.
  const [step] = pairToolSteps([
    call('a', { name, status: 'failed' }),
    result('a', { name, content, outcome: 'failed' }),
  ]);
  expect(step && stepReason(step)).toBe(reason);
});

// Each control character becomes one space, and 130 characters are cut to 119 plus the ellipsis,
// which makes 120 in all.
test.each([
  ['token: abc123 and more', 'token=… and more'],
  ['use Bearer xyz', 'use Bearer …'],
  ['key sk-abc-def', 'key …'],
  ['see https://u:p@example.org/a?b=c now', 'see example.org now'],
  ['a\u202eb\nc', 'a b c'],
  ['x'.repeat(130), `${'x'.repeat(119)}…`],
])('label of %j', (text, label) => expect(safeText(text)).toBe(label));

const t = (key: string, values?: Values) => translate(key, 'en', values);
const read = (path: string): [string, object] => ['read_file', { path }];

// A terminal step shows no object, so its command can be told only from the action. "cat c" counts
// as reading a file, which is why the three calls there share one action and are merely counted.
test.each<[[name: string, args: object][], string]>([
  [[['terminal', { command: ' npm   run test' }]], 'Run test command'],
  [[['terminal', { command: 'npm test; rm -rf ~' }]], 'Run command'],
  [[['terminal', { command: 'cat -n' }]], 'Run command'],
  [[['terminal', { command: 'curl https://a.org/x' }]], 'Send network request'],
  [[['terminal', { command: 'curl https://a.org/x?key=1' }]], 'Run command'],
  [[['browser_navigate', { url: 'https://me:pw@a.org/x?token=1' }]], 'Open website a.org'],
  [[['skill_view', { name: 'pdf', file_path: 'refs/forms.md' }]], 'Read skill reference pdf · forms.md'],
  [[['my_tool', { query: 'secret' }]], 'my_tool'],
  [[read('/x/a.txt'), read('b.txt')], 'Read file a.txt、b.txt'],
  [[read('a'), read('b'), ['terminal', { command: 'cat c' }]], 'Read file · 3 calls'],
  [[read('a'), ['patch', {}], ['terminal', {}]], 'Read file · Edit a file · 3 actions'],
])('%j reads %j', (calls, summary) => {
  // The index serves as callId, since calls with the same one would merge into a single step.
  const steps = pairToolSteps(calls.map(([name, args], n) => call(String(n), { name, args: JSON.stringify(args) })));
  expect(
    groupSummary(
      steps.map((step) => presentTool(step, t)),
      t,
    ),
  ).toBe(summary);
});
