import { useEffect, useRef } from 'react';
import { withoutMarkdown } from '../../../shared/markdown.ts';
import { useI18n } from '../../i18n/index.ts';
import { type BubbleMessage, type ChatMessage, isBubbleMessage } from '../rows/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import type { ChatPage } from './page.ts';
import { isInTurn, type Work } from './work.ts';

/** How much of an answer is read out: enough to know whether to go and read it. */
const BEGINNING = 160;

interface Newsworthy {
  tabs: ChatTabs;
  runId: string;
  work: Work;
  /** What the agent asks leave for. */
  approval: string | undefined;
}

/** Tells the tabs when the agent asks something, and when it has answered. */
export function useNews({ transcript }: ChatPage, { tabs, runId, work, approval }: Newsworthy): void {
  const { t } = useI18n();

  function askedWords(): string {
    if (approval !== undefined) return t('sessions.newsApproval', { text: beginning(approval) });
    const question = openQuestion(transcript.rows());
    return question ? t('sessions.newsQuestion', { text: beginning(question) }) : t('sessions.tabNeedsYou');
  }
  const asked = work === 'asking' ? askedWords() : undefined;
  useEffect(() => tabs.handleRunAsks(runId, asked), [tabs, runId, asked]);

  function endedWords({ content, error }: Partial<BubbleMessage>): string {
    if (error) return t('sessions.newsFailure', { text: beginning(error) });
    const text = beginning(withoutMarkdown(content ?? ''));
    return text ? t('sessions.newsAnswer', { text }) : t('sessions.newsEnd');
  }
  const before = useRef(work);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the end of work is news.
  useEffect(() => {
    const wasAtWork = isInTurn(before.current) || before.current === 'aside';
    before.current = work;
    if (!wasAtWork || isInTurn(work)) return;
    const last = transcript.rows().findLast((row) => isBubbleMessage(row) && row.role === 'agent') as
      | BubbleMessage
      | undefined;
    // Whoever stopped it knows.
    if (!last?.interrupted) tabs.handleRunEnded(runId, endedWords(last ?? {}));
  }, [work]);
}

function openQuestion(rows: readonly ChatMessage[]): string | undefined {
  const row = rows.findLast((row) => row.kind === 'clarify' && !row.resolved);
  return row?.kind === 'clarify' ? row.question : undefined;
}

function beginning(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= BEGINNING) return line;
  const cut = line.lastIndexOf(' ', BEGINNING);
  return `${line.slice(0, cut > BEGINNING / 2 ? cut : BEGINNING).replace(/[\ud800-\udbff]$/, '')}…`;
}
