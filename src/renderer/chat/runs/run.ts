import type { ChatChoices } from '../../../shared/chat/open-tab.ts';
import { pause } from '../../pause.ts';
import type { ChatMessage } from '../rows/index.ts';

/** By then the tabs have heard what came of it. */
const UNTOLD_MS = 1000;

/**
 * What layout, chat page, actions and transport know together about one tab's work. All copies of a run share the one
 * instance, which is changed in place, so that a flag set by one is seen by the others at once.
 */
export class ChatRunActivity {
  /** The tab has been taken into use. */
  claimed = false;
  /** The user has opened its stored conversation: the tab wasn't merely brought back. */
  opened = false;
  closing = false;
  /** The tab was closed while its work went on. */
  backgroundClosed = false;
  /** Requests being handed to the engine at this moment. */
  dispatching = 0;
  /** What was sent and is no turn yet, as a message whose files are read. Only the tab's page can go on with it. */
  holdsPage = 0;
  /** Of these, what is on its way into the message: the tab isn't a blank one. */
  fillsDraft = 0;
  /** Helpers are at work in the background. Only the tab's page hears of their end. */
  awaitsHelpers = false;
  /** Command-catalog requests in flight that may start the engine's dashboard. */
  catalogStarting = 0;
  /** Each page of the tab begins with them, until its conversation is stored. Another record for each engine. */
  choices: ChatChoices;
  /** Those that wait for other engines, by the generation of the drafts there. */
  readonly left: Map<number, ChatChoices>;

  /** What stands beside the conversation, for the next page of the tab. */
  readonly beside = { files: false, web: false, url: '' };

  constructor(choices: ChatChoices = {}, left: ReadonlyMap<number, ChatChoices> = new Map()) {
    this.choices = choices;
    this.left = new Map(left);
  }

  /** A model or folder of one engine may be nothing on the next, or lead to somebody else. */
  changeConnection(from: number, to: number): void {
    if (from === to) return;
    this.left.set(from, this.choices);
    this.choices = this.left.get(to) ?? {};
    this.left.delete(to);
  }

  /** Keeps the page until this is through. */
  async holdPage(work: Promise<unknown>, fillsDraft = false): Promise<void> {
    this.holdsPage += 1;
    this.fillsDraft += Number(fillsDraft);
    await work.catch(() => {}); // Its own caller hears of the failure.
    this.fillsDraft -= Number(fillsDraft);
    await pause(UNTOLD_MS);
    this.holdsPage -= 1;
  }

  /** Asked before any new work. False: the tab takes no more, and the work must be dropped. */
  claim(): boolean {
    if (this.closing || this.backgroundClosed) return false;
    this.claimed = true;
    return true;
  }
}

/** The end of a stored conversation, and the way to what came before. */
export interface StoredRows {
  rows: readonly ChatMessage[];
  earlier?: () => Promise<StoredRows>;
  /** The store doesn't have the conversation any more. */
  isLost?: true;
}

/** An engine by its name. Without one it is that of the first connection, whose settings aren't read yet. */
export interface EngineName {
  readonly identity?: string;
  /** Its names at other addresses, by which it may be reached again. */
  readonly others?: readonly (string | undefined)[];
}

export const isSameEngine = (one: EngineName | undefined, other: EngineName): boolean =>
  one !== undefined && [one.identity, ...(one.others ?? [])].includes(other.identity);

/** One chat tab. Records in a list are replaced, never changed, but for their shared `activity`. */
export interface ChatRun {
  /** Never used again; the key of the tab, its page and its draft. */
  runId: string;
  profile: string;
  activity: ChatRunActivity;
  /** Stored engine session, null until the page reports one. */
  sessionId: string | null;
  /** The engine that has its conversation, or works on its first prompt. */
  engine?: EngineName;
  /** The page has work that isn't done. */
  loading: boolean;
  /** The agent waits for the user: its question, as it is read out. */
  asks?: string;
  /** Something has come that the user hasn't looked at. */
  unseen?: boolean;
  /** On a run from stored history: nobody has said yet whether the engine still works on it. */
  closeUnknown?: boolean;
  /** An earlier page died while it was at work here, which the next one takes up. */
  cutOff?: boolean;
  /** How often its page was made anew after it had failed to draw, or for an imported store. */
  revivals?: number;
  /** The messenger in which it goes on, too. */
  messenger?: string;
  /** Seconds since 1970. */
  startedAt?: number;
  /** Rows that the page starts with. Taken away as soon as the page stands. */
  seed?: readonly ChatMessage[];
  earlier?: StoredRows['earlier'];
  title?: string;
  firstMessageTitle?: string;
  /** Last part of the context folder's path. */
  project?: string;
  draftOccupied?: boolean;
  /** Its page shows something, be it only a command's answer. */
  hasRows?: boolean;
  voiceHistoryHeld?: boolean;
  voiceCloseState?: string;
  voiceCloseRevision?: number;
}

export function mintRun(profile: string, seed?: readonly ChatMessage[]): ChatRun {
  return {
    runId: `run-${crypto.randomUUID()}`,
    profile,
    activity: new ChatRunActivity(),
    sessionId: null,
    loading: false,
    startedAt: Date.now() / 1000,
    ...(seed && { seed }),
  };
}

export function patchRun(runs: readonly ChatRun[], runId: string, patch: Partial<ChatRun>): ChatRun[] {
  return runs.map((run) => (run.runId === runId ? { ...run, ...patch } : run));
}

/** A blank tab that may be used for another profile or conversation. Its `draftOccupied` must be fresh. */
export function isScratchRun(run: ChatRun): boolean {
  const { activity } = run;
  const named = run.sessionId || run.title || run.firstMessageTitle;
  const isFilled = run.draftOccupied || activity.fillsDraft > 0;
  const used = named || run.loading || run.hasRows || isFilled || run.voiceHistoryHeld;
  return !used && !activity.closing && activity.dispatching === 0 && activity.catalogStarting === 0;
}

/** What a tab needs whose page was dropped: history that was just read again. */
export function remountHistory({ rows, earlier }: StoredRows): Pick<ChatRun, 'seed' | 'earlier' | 'closeUnknown'> {
  return { seed: rows, earlier, closeUnknown: true };
}

/** Stored sessions that a tab is working on. */
export function loadingSessionIds(runs: readonly ChatRun[]): ReadonlySet<string> {
  return new Set(runs.flatMap((run) => (run.loading && run.sessionId ? [run.sessionId] : [])));
}
