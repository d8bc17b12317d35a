import type { DraftBinding, DraftTarget } from '../drafts/index.ts';

/** Scenarios are written in these two languages only. */
export type CopyLanguage = 'en' | 'zh-CN';

export interface WorkScenarioText {
  homeTitle: string;
  title: string;
  desc: string;
  cat: string;
  needs: string;
  output: string;
  short: string;
  /** The instruction to the assistant. */
  draft: string;
  boundary: string;
}

/** One opening of the scenarios. Its chat stays the target, whichever tab is chosen meanwhile. */
export interface WorkScenarioRequest {
  serial: number;
  scenarioId: string | null;
  binding: DraftBinding;
  title: string;
  profileLabel: string;
  connectionLabel: string;
}

/** The chat's draft as the user sees it now. */
export interface WorkScenarioTarget extends Pick<WorkScenarioRequest, 'title' | 'profileLabel' | 'connectionLabel'> {
  available: boolean;
}

/** A text that would replace what the user has written. */
export interface Conflict {
  target: DraftTarget;
  /** Of the draft that the user was shown: only that one may be replaced. */
  revision: number;
  currentText: string;
  incomingText: string;
  status: 'current' | 'changed';
}
