import { useEffect, useLayoutEffect, useState } from 'react';
import { captionOf, isBubbleMessage } from '../rows/index.ts';
import { tabTitle } from '../runs/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import type { ChatPage } from './page.ts';

interface Reported {
  runId: string;
  tabs: ChatTabs;
  sessionId: string | null;
  /** The page has work that isn't done. */
  pendingWork: boolean;
  activityKnown: boolean;
}

/** Tells the tabs and the main process what goes on in this page. */
export function useReports(page: ChatPage, reported: Reported): { onAgentTitle: (title: string) => void } {
  const { runId, tabs, sessionId, pendingWork, activityKnown } = reported;
  const [titles] = useState(() => createTitles(page, tabs, runId));

  useEffect(() => tabs.handleRunSessionId(runId, sessionId), [tabs, runId, sessionId]);
  useEffect(() => tabs.handleRunLoading(runId, pendingWork, activityKnown), [tabs, runId, pendingWork, activityKnown]);
  useLayoutEffect(
    () => tabs.registerRunStop(runId, page.readCloseWork, page.captureTabStop, page.recallQueue),
    [tabs, runId, page],
  );

  useEffect(page.settleChatActivity);

  useEffect(() => {
    titles.look();
    return page.transcript.subscribe(titles.look);
  }, [page, titles]);
  return titles;
}

/** Whether the tab is a blank one; its first question names it, until the agent finds a better title. */
function createTitles({ transcript }: ChatPage, tabs: ChatTabs, runId: string) {
  // A page that comes back has only the end of a long conversation.
  let isNamed = tabs.view().runs.some((run) => run.runId === runId && run.firstMessageTitle !== undefined);
  return {
    look(): void {
      tabs.handleRunRows(runId, transcript.rows().length > 0);
      if (transcript.rows().length === 0) isNamed = false; // The chat was cleared.
      if (isNamed) return;
      const questions = transcript
        .rows()
        .filter(isBubbleMessage)
        .filter(({ role, content, aside }) => role === 'user' && content.trim() && !(aside && content.startsWith('/')));
      // The list names the chat after what is stored first: a call's task, though something was said before it.
      const stored = questions.find(({ localOnly }) => !localOnly);
      const first = stored ?? questions[0];
      if (!first) return;
      isNamed = stored !== undefined;
      tabs.handleRunTitle(
        runId,
        tabTitle(captionOf(first))
          .slice(0, 60)
          .replace(/[\ud800-\udbff]$/, ''),
        'first-message',
      );
    },
    onAgentTitle(title: string): void {
      isNamed = true;
      tabs.handleRunTitle(runId, title);
    },
  };
}
