import {
  type BatchCloseMode,
  type ChatRun,
  type Mark,
  markOf,
  type TabCloseDecision,
  tabTitle,
} from '../runs/index.ts';

type Translate = (key: string) => string;

/** Keys of the words for each mark. */
export const MARK_WORDS: Record<Mark, string> = {
  asking: 'sessions.tabNeedsYou',
  running: 'sessions.tabRunning',
  unseen: 'sessions.tabUnseen',
};

/** Keys of what each way to close many tabs is called, in the menu and in the question after it. */
export const BATCH_WORDS: Record<BatchCloseMode, string> = {
  others: 'sessions.closeOtherTabs',
  right: 'sessions.closeRightTabs',
  all: 'sessions.closeAllTabs',
  ended: 'sessions.closeEndedTabs',
};

/** Empty while nothing has given it a name. */
export const runTitle = (run: ChatRun | undefined): string =>
  tabTitle(run?.title ?? '') || tabTitle(run?.firstMessageTitle ?? '');

const QUOTED = 40;

export function firstWords(text: string): string {
  const words = [...tabTitle(text)];
  return words.length > QUOTED ? `${words.slice(0, QUOTED).join('').trimEnd()}…` : words.join('');
}

export const runLabel = (run: ChatRun | undefined, t: Translate): string =>
  runTitle(run) || t('sessions.newConversation');

/** A tab with the words that tell it from the others. */
export interface LabelledRun {
  run: ChatRun;
  label: string;
  /** When it began; may be empty. */
  time: string;
  /** Its project and its time. */
  meta: string;
  /** Another tab has the same label. */
  isDuplicate: boolean;
}

export const joined = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');

export function labelRuns(runs: readonly ChatRun[], clock: Intl.DateTimeFormat, t: Translate): LabelledRun[] {
  const labels = runs.map((run) => runLabel(run, t));
  return runs.map((run, index) => {
    const label = labels[index] ?? '';
    const started = new Date((run.startedAt || Number.NaN) * 1000);
    const time = Number.isNaN(started.getTime()) ? '' : clock.format(started);
    const meta = joined(run.project ?? t('sessions.tabNoProject'), time);
    return { run, label, time, meta, isDuplicate: labels.indexOf(label) !== labels.lastIndexOf(label) };
  });
}

export function runStatus(run: ChatRun, decision: TabCloseDecision, t: Translate): string {
  if (decision.restoring) return t('sessions.tabRestoring');
  const mark = markOf(run);
  if (mark) return t(MARK_WORDS[mark]);
  if (decision.discardDraft) return t('sessions.tabDraft');
  return run.closeUnknown ? t('sessions.tabStatusUnknown') : '';
}
