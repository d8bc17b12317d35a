/*
 * Turns changes in a page's work into words for the tabs. Three watchers share the transcript: one
 * says what the user is being asked, one fires when a turn ends, and one follows answers to
 * asides, which come without a turn. The last two end in the same function, which picks failure,
 * answer or plain end. All quoted message text is cut to a short single line first.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { withoutMarkdown } from '../../../shared/markdown.ts';
import { useI18n } from '../../i18n/index.ts';
import { type BubbleMessage, type ChatMessage, captionOf, isAside, isBubbleMessage } from '../rows/index.ts';
import type { ChatTabs } from '../tabs/tabs.ts';
import { type ApprovalRequest, type AskedSecret, wordsOfStep } from '../transport/index.ts';
import type { ChatPage } from './page.ts';
import { isInTurn, type Work } from './work.ts';

/** How much of an answer is read out: enough to know whether to go and read it. */
const BEGINNING = 160;

interface Newsworthy {
  tabs: ChatTabs;
  runId: string;
  work: Work;
  approval: ApprovalRequest | null;
  secret: AskedSecret | null;
}

/** Tells the tabs when the agent asks something, and when it has answered. */
export function useNews({ transcript }: ChatPage, newsworthy: Newsworthy): void {
  const { tabs, runId, work, approval, secret } = newsworthy;
  const { t } = useI18n();

  // The order matters where several are open: an approval comes before a secret, a secret before a
  // question in the rows, and a general phrase is left for when none is found.
  function askedWords(): string {
    if (approval) return t('sessions.newsApproval', { text: beginning(approval.steps.map(wordsOfStep).join(' · ')) });
    if (secret)
      return [t(`chat.secret.${secret.kind}.title`), secret.variable, secret.prompt].filter(Boolean).join(' · ');
    const question = openQuestion(transcript.rows());
    return question ? t('sessions.newsQuestion', { text: beginning(question) }) : t('sessions.tabNeedsYou');
  }
  const held = work === 'held' ? t('chat.queuedWaits') : undefined;
  const asked = work === 'asking' ? askedWords() : held;
  // The effect depends on the finished string, so a render that leads to the same words tells the
  // tabs nothing new. `undefined` is passed on too, when nothing is asked or held.
  useEffect(() => tabs.handleRunAsks(runId, asked), [tabs, runId, asked]);

  function tellEnd(last: ChatMessage | undefined): void {
    const said = last && isBubbleMessage(last) && last.role === 'agent' ? last : undefined;
    if (said?.interrupted) return; // Whoever stopped it knows.
    const error = said?.error;
    // An error wins over whatever was said before it. Where both are empty, the kind becomes
    // `newsEnd`.
    const text = beginning(error || withoutMarkdown(said ? captionOf(said) : ''));
    const kind = error ? 'newsFailure' : text ? 'newsAnswer' : 'newsEnd';
    tabs.handleRunEnded(runId, t(`sessions.${kind}`, { text }));
  }

  const inTurn = isInTurn(work);
  // Starts with the present value, so a page that mounts after its turn has ended reports no end.
  // Going from `asking` to `answering` is no end either, as both count as in turn.
  const wasInTurn = useRef(inTurn);
  // An effect event sees the latest rows, translations and run id without making the effect depend
  // on them.
  const turnEnded = useEffectEvent(() =>
    tellEnd(transcript.rows().findLast((row) => isBubbleMessage(row) && !isAside(row))),
  );
  useEffect(() => {
    if (wasInTurn.current && !inTurn) turnEnded();
    wasInTurn.current = inTurn;
  }, [inTurn]);

  const asideAnswered = useEffectEvent(tellEnd);
  useEffect(() => {
    // Answers that are there at mount count as told; only later ones are news.
    const told = new Set(asideAnswers(transcript.rows()).map(({ id }) => id));
    return transcript.subscribe(() => {
      for (const row of asideAnswers(transcript.rows())) {
        if (told.has(row.id)) continue;
        told.add(row.id);
        asideAnswered(row);
      }
    });
  }, [transcript]);
}

/** Fresh answers to commands and side questions. Only the end is looked at, since this is asked for every streamed word. */
function asideAnswers(rows: readonly ChatMessage[]): BubbleMessage[] {
  // Takes the rows after the last one that is no aside. If all are asides, the index is -1 and the
  // slice starts at 0, with the whole list.
  const asides = rows.slice(rows.findLastIndex((row) => !isAside(row)) + 1).filter(isBubbleMessage);
  return asides.filter((row) => row.role === 'agent' && row.localOnly && !row.isSlashLoader);
}

function openQuestion(rows: readonly ChatMessage[]): string | undefined {
  const row = rows.find((row) => row.kind === 'clarify' && !row.resolved);
  return row?.kind === 'clarify' ? row.question : undefined;
}

function beginning(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= BEGINNING) return line;
  // Prefers a word's end, unless that loses too much: a last space at 150 cuts there, one at 40 is
  // under half of 160, so the cut is at 160. That hard cut can split a surrogate pair, so a
  // leading half left at the end is removed.
  const cut = line.lastIndexOf(' ', BEGINNING);
  return `${line.slice(0, cut > BEGINNING / 2 ? cut : BEGINNING).replace(/[\ud800-\udbff]$/, '')}…`;
}
