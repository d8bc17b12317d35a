import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { BubbleMessage } from '../rows/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import { createTranscript } from '../transport/transcript.ts';
import type { ChatPage } from './page.ts';
import { useReports } from './use-reports.ts';

const said = (content: string, localOnly?: boolean): BubbleMessage => ({
  id: content,
  role: 'user',
  content,
  localOnly,
});

test.each([
  ['a call of which nothing is stored yet', [[said('Hello', true)]], 'Hello'],
  ['a call whose task was stored before what was said', [[said('Hello', true)], [said('Task')]], 'Task'],
  ['a call that was stored before its task', [[said('Hello')], [said('Task')]], 'Hello'],
])('a tab is called as the list calls the chat: %s', (_, steps, name) => {
  const runs: object[] = [];
  // Draws at once, so subscribers hear of each update inside its `act`.
  const transcript = createTranscript([], (draw) => draw());
  const handleRunTitle = vi.fn();
  const nothing = () => () => {};
  const page = { transcript, settleChatActivity: nothing } as unknown as ChatPage;
  const view = () => ({ runs });
  // Any method the hook calls beyond these two answers with a function, which also serves as an
  // effect's cleanup.
  const tabs = new Proxy({ handleRunTitle, view } as unknown as ChatTabs, {
    get: (target, key) => Reflect.get(target, key) ?? nothing,
  });
  renderHook(() => useReports(page, { runId: 'r', tabs, sessionId: null, pendingWork: false, activityKnown: true }));
  for (const rows of steps) act(() => transcript.update((before) => [...before, ...rows]));
  // Only the last call counts: in the second case "Hello" names the tab first, and the stored
  // "Task" replaces it.
  expect(handleRunTitle.mock.lastCall).toEqual(['r', name, 'first-message']);

  runs.push({ runId: 'r', firstMessageTitle: name });
  handleRunTitle.mockClear();
  renderHook(() => useReports(page, { runId: 'r', tabs, sessionId: null, pendingWork: false, activityKnown: true }));
  expect(handleRunTitle).not.toHaveBeenCalled();
});
