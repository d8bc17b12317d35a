/*
 * Checks how events of delegated tasks become one-line tool events, and which texts may appear in
 * them. The locale is set first because the activity line is translated.
 */
import { beforeAll, expect, test } from 'vitest';
import { setLocale } from '../../../i18n/index.ts';
import { subagentToolEventFromEngineEvent as read, safeActivitySnippet } from './subagents.ts';

beforeAll(() => setLocale('en'));

const task = { subagent_id: 's1', goal: 'Plan trip', task_index: 1, task_count: 3, delegation_id: 'd1' };

test('what a helper does is told in one line', () => {
  const tool = { ...task, tool_name: 'web_search', tool_preview: 'weather today' };
  expect(read('subagent.tool', tool)).toMatchObject({
    callId: 'subagent:s1',
    delegationId: 'd1',
    label: 'Plan trip (2/3)',
    preview: 'Plan trip (2/3) · web_search — weather today',
    activity: 'Search the web: weather today',
  });
  expect(read('subagent.start', {})).toMatchObject({ callId: 'subagent:task-0', preview: 'Delegated task' });
  expect(read('subagent.tool', {})).toBeUndefined();
});

test('its end sums up what it took', () => {
  // The duration is rounded to 12.3s, the missing output count reads as 0, and zero calls leave no
  // figure.
  const figures = { duration_seconds: 12.34, input_tokens: 100, api_calls: 0 };
  const end = read('subagent.complete', { ...task, summary: 'ok', status: 'timeout', ...figures });
  expect(end).toMatchObject({ status: 'failed', result: 'ok\n12.3s · 100→0 tok' });
});

// The second case is exactly 80 characters, the longest allowed, with runs of 26 that stay under
// the 32 that count as a credential. The third has 82 characters.
test.each([
  ['weather today', true],
  ['x'.repeat(26).concat(' ').repeat(3).trim(), true],
  ['a '.repeat(41), false],
  ['see https://example.com', false],
  ['cat ~/notes', false],
  ['open /etc/passwd', false],
  ['my Password here', false],
  ['deadbeefdeadbeefdeadbeefdeadbeef', false],
  ['two\nlines', false],
])('%j may be shown: %s', (text, shown) => expect(safeActivitySnippet(text)).toBe(shown ? text : ''));
