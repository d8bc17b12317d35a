/*
 * Checks how rows of a conversation become task panels, the strip of running tasks, and short
 * texts that can be shown. The fixtures are one delegating call, its receipt, its children, the
 * completion and the answer, tied together by the call id `c` and the batch id `b`. Most tests
 * string some of them together in the order in which they would arrive, since the code under test
 * reads only the rows behind the call.
 */
import { expect, test } from 'vitest';
import type { ChatMessage, ToolCallMessage } from '../rows/index.ts';
import { abandonBatches, messagesForDelegationBatch } from './batches.ts';
import { resultDurationSeconds, safeResultSummary, taskName } from './names.ts';
import { activeBatch, countTasks, panelTasks } from './slots.ts';

/**
 * Children share this name with their parent; only the `subagent:` prefix of their call id tells
 * them apart.
 */
const tool = { role: 'agent', name: 'delegate_task' } as const;
const goals = JSON.stringify({ tasks: ['Read', 'Check', 'Ask'].map((goal) => ({ goal })) });
const call: ToolCallMessage = { ...tool, id: 'call', kind: 'tool_call', callId: 'c', args: goals };
const result = (content: object): ChatMessage => ({
  ...tool,
  id: 'result',
  kind: 'tool_result',
  callId: 'c',
  content: JSON.stringify(content),
});
/**
 * `count` is unknown so that a test can hand in a number that no batch could have.
 */
const receipt = (count: unknown) => result({ status: 'dispatched', mode: 'background', delegation_id: 'b', count });
/**
 * `place` is a position counted from one and a total: `3/3` lands on the third goal, Ask. With
 * `1/7` the total doesn't fit a batch of three, so that child fills a gap instead.
 */
const child = (name: string, place: string, status: ToolCallMessage['status'], batch = 'b'): ToolCallMessage => ({
  ...tool,
  id: `${name}-${status}`,
  kind: 'tool_call',
  callId: `subagent:${name}`,
  args: `${name} (${place})`,
  status,
  liveSubagentEvent: true,
  liveDelegationId: batch,
});
/**
 * Its counts win over the rows: in the table below one child is last seen running and shown as
 * ended, yet the tally is two completed and one failed.
 */
const completion: ChatMessage = {
  id: 'over',
  role: 'user',
  content: '',
  delegationCompletion: { delegationId: 'b', taskCount: 3, completedCount: 2, failedCount: 1 },
};
const answer: ChatMessage = { id: 'answer', role: 'agent', content: 'Two are done.' };

function panel(...rows: ChatMessage[]) {
  const { shown, counted } = panelTasks(messagesForDelegationBatch([call, ...rows], call), 'en');
  // `countTasks` gives pairs of status and number, which `join` turns into text such as `running,1
  // dispatched,1`.
  return [shown.map(({ label, status }) => `${label} ${status}`).join(', '), countTasks(counted).join(' ')];
}

// Each case holds a name, the rows after the call, the tasks shown and the tally. In the
// foreground case ok, timeout and a missing status count as one completed, one failed and one
// ended, which makes the whole `partial`.
test.each<[string, ChatMessage[], string, string]>([
  ['only dispatched', [receipt(3)], 'Read dispatched, Check dispatched, Ask dispatched', 'dispatched,3'],
  ['an odd count is one', [receipt(0.5)], 'Subtask 1 dispatched', 'dispatched,1'],
  [
    'children take their places, strangers the gaps, other batches none',
    [receipt(3), child('z', '3/3', 'running'), child('odd', '1/7', 'failed'), child('y', '2/3', 'running', 'other')],
    'odd failed, Check dispatched, Ask running',
    'running,1 dispatched,1 failed,1',
  ],
  [
    'an end is final',
    [receipt(3), child('x', '1/3', 'completed'), child('x', '1/3', 'running')],
    'Read completed, Check dispatched, Ask dispatched',
    'dispatched,2 completed,1',
  ],
  [
    'the completion counts',
    [receipt(3), child('x', '1/3', 'completed'), child('y', '2/3', 'running'), completion, child('z', '3/3', 'failed')],
    'Read completed, Check ended, Ask failed',
    'completed,2 failed,1',
  ],
  [
    'in the foreground',
    [result({ results: [{ status: 'ok' }, { status: 'timeout' }, {}] }), answer],
    ' partial',
    'completed,1 failed,1 ended,1',
  ],
])('a panel: %s', (_, rows, shown, counts) => {
  expect(panel(...rows)).toEqual([shown, counts]);
});

test('what an engine had begun is unfinished once that is gone, unless the store knows better', () => {
  const left = [call, receipt(3), child('x', '1/3', 'completed'), child('y', '2/3', 'running')];
  const { shown, counted } = panelTasks(abandonBatches(left), 'en');
  // The finished child keeps its status. The running one is cut off, and so is the third task, of
  // which no child was ever seen.
  expect(shown.map(({ status }) => status)).toEqual(['completed', 'cutOff', 'cutOff']);
  expect([countTasks(counted), activeBatch(abandonBatches(left), 'en')]).toEqual([
    [
      ['completed', 1],
      ['cutOff', 2],
    ],
    undefined,
  ]);
  // With its completion there, batch `b` is no longer unfinished, so the very same array must come
  // back and not a copy.
  const ended = [...left, completion];
  expect(abandonBatches(ended)).toBe(ended);
});

test('tasks that ran in the foreground lead to the answer; a large batch shows twenty', () => {
  // An empty result is no receipt of a dispatch, so the call counts as foreground and the agent's
  // next answer belongs to it.
  expect(panelTasks([call, result({}), answer], 'en').shown[0]?.resultMessageId).toBe('answer');
  expect(panelTasks([call, receipt(25)], 'en').shown).toHaveLength(20);
});

test('the strip stands from the first child to the end of the batch', () => {
  const pending = (...rows: ChatMessage[]) =>
    activeBatch([call, receipt(3), ...rows], 'en')?.pending.map((it) => it.label);
  const children = [child('x', '1/3', 'completed'), child('y', '2/3', 'running')];
  // The receipt alone doesn't raise the strip. Once children are there, the completed Read drops
  // out, while Ask is pending without a child of its own. The completion takes the strip away.
  expect([pending(), pending(...children), pending(...children, completion)]).toEqual([
    undefined,
    ['Check', 'Ask'],
    undefined,
  ]);
});

// Each case holds the content, the summary and the seconds. A summary may be missing while the
// duration is still found, as in the last case.
test.each([
  ['Done: summed the totals\n3.2s · 120→80 tok · 4 calls', 'summed the totals', 3.2],
  ['done: 无需使用文件\nSee /tmp/out.txt\n**All** found', 'All found', undefined],
  ['The token was wrong\nFine', undefined, undefined],
  ['1.0s · 1 calls', undefined, 1],
])('a result: %s', (content, summary, seconds) => {
  expect([safeResultSummary(content, 'en'), resultDurationSeconds(content)]).toEqual([summary, seconds]);
});

test('a name carries no credential', () => {
  // The run of 32 letters is hidden although no word announces it, and the goal's second line is
  // dropped.
  expect(taskName(`Use bearer abc, password = x&y sk-1 ${'k'.repeat(32)}\nmore`, 'en')).toBe(
    'Use Bearer [Redacted] password = [Redacted]&y [Redacted] [Redacted]',
  );
});
