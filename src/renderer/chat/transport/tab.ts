import type { BoxConsumerInfo } from '../../../shared/boxes/status.ts';
import {
  DASHBOARD_ERROR,
  type DashboardNotification,
  type DashboardRouteEvidence,
} from '../../../shared/dashboard/protocol.ts';
import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import { createStore, type ReadableStore, withChanges } from '../../store.ts';
import type { TurnErrorContext } from '../failures/index.ts';
import {
  type ChatMessage,
  type ChatTurn,
  createTurn,
  endOfTurnRows,
  isAssistantError,
  isBubbleMessage,
} from '../rows/index.ts';
import { type Conversation, named } from './conversation.ts';
import type { Rows } from './transcript.ts';
import { activeTurn, isWorking, NO_TURNS, notBegun, report, rowsBelow, type Turns } from './turns.ts';
import type {
  ApprovalRequest,
  AskedSecret,
  DashboardTransportOptions,
  DashboardTransportView,
  Prompt,
} from './types.ts';

/** What holds for one runtime session of the engine. Whoever leaves the session replaces the whole record. */
interface RuntimeSession {
  /** Null until the engine has opened one. */
  readonly id: string | null;
  /** What the engine can do (`desktop_contract`). */
  level: number;
  /** Made for a new conversation, which so far has no prompt. */
  firstPrompt: boolean;
  /** The next prompt closes this session and opens the conversation anew. */
  mustReopen: boolean;
  /** Whose pictures the engine keeps in the session, for its next prompt. */
  heldFor: Prompt | null;
  /** Another client has taken the session over. */
  reclaimed: boolean;
  contextFolder: string | null;
  /** The conversation's own route is to be confirmed as it is. */
  keepsStoredRoute: boolean;
  /** The route last proven. */
  pin: CheckedRoute | null;
  /** The choice to which an older engine was told to switch, as text. */
  switchedTo?: string;
  /** What the engine has said of its route by itself since then: the next prompt needn't ask again. */
  reportedRoute?: DashboardRouteEvidence | undefined;
  /** The newest that the engine has said of the session's model and tool servers. */
  info?: BoxConsumerInfo;
  routeKind?: string;
  /** The organisation that pays for the route last proven. */
  orgId?: string | undefined;
  /** The route record last stored, as text. */
  storedRoute?: string;
  /** The page's model when it was last told of a proven route. */
  convergedRoute?: string;
  /** What the engine was last told about images, and what the answer came from. */
  vision?: { readonly pin: string; readonly savedModels: object; readonly takesImages: boolean | null } | undefined;
  reasoningSegmentClosed: boolean;
  /** What the engine reported last as an error of the running turn, which may go on all the same. */
  lastError?: string | undefined;
  /** Ended with the engine's word that it rests. How may still be told, until the next turn begins. */
  unexplained?: ChatTurn | undefined;
  /** Turns that have ended, by the engine's id. */
  readonly ended: Map<string, EndedTurn>;
}

interface EndedTurn {
  /** Its last row, after which news of its goal go. */
  anchorId?: string;
  goalShown?: boolean;
}

export function runtimeSession(id: string | null = null): RuntimeSession {
  return {
    id,
    level: 0,
    firstPrompt: false,
    mustReopen: false,
    heldFor: null,
    reclaimed: false,
    contextFolder: null,
    keepsStoredRoute: false,
    pin: null,
    reasoningSegmentClosed: false,
    ended: new Map(),
  };
}

/** What the engine waits for the user to answer. */
interface Asking {
  /** Request ids of questions, in the order in which they were asked. */
  readonly questions: readonly string[];
  readonly approval: ApprovalRequest | null;
  /** What the user has decided on, until the engine has the answer. */
  readonly deciding: ApprovalRequest | null;
  /** Passwords and keys, in the order in which they were asked for. */
  readonly secrets: readonly AskedSecret[];
}

export const NOTHING_ASKED: Asking = { questions: [], approval: null, deciding: null, secrets: [] };

/** A prompt between its departure and its receipt, which says whose the events are that came meanwhile. */
export interface Unreceipted {
  readonly turn: ChatTurn;
  readonly sessionId: string;
  readonly events: DashboardNotification[];
}

/** All that a tab's transport remembers. The parts of the transport share it, and `index.ts` keeps it to them. */
export interface Tab {
  /** The page's present values. */
  options: DashboardTransportOptions;
  /** Another object once the signed-in identity or the data root has changed: work begun before is void. */
  identity: object;
  session: RuntimeSession;
  /** Another object once the saved models have changed. */
  savedModels: object;
  unreceipted: Unreceipted | null;
  /** While a session is being opened: what the engine says of sessions that aren't the tab's. One of them may become so. */
  early: DashboardNotification[] | null;
  /** Acts on an event of the engine. */
  hear(event: DashboardNotification): void;
  /** Another engine is connected than the one that has the conversation. */
  away: boolean;
  /** The chat says that the engine may wait for an answer to what the tab didn't hear. */
  mayAsk: boolean;
  /** Whether the store may hold what the tab didn't hear, and whether it is being read for that. */
  missed: 'nothing' | 'something' | 'reading';
  /** What the store told last, and how the tab stood with that. */
  merged: { readonly told: string; readonly rows: Rows; readonly turns: Turns } | null;
  /** Stands for the looks into the store that are still to come, for the end of turns. */
  looks: object | null;
  /** Hears of each event of the session once it is handled, for the one stop that waits for its turn's end. */
  onEvent: ((type: string) => void) | null;
  /** The model on which each turn was sent. */
  readonly routeOfTurn: WeakMap<ChatTurn, string>;
  /** The organisation at whose cost a turn was sent. */
  readonly orgRequestOfTurn: WeakMap<ChatTurn, NonNullable<TurnErrorContext['orgRequest']>>;
  readonly conversation: Conversation;
  readonly turns: Turns;
  readonly asking: Asking;
  readonly view: ReadableStore<DashboardTransportView>;
  /** The page hears of a new stored id. */
  setConversation(next: Conversation): void;
  /** Takes the new state and shows it: the active turn, whether the tab works, and the view. */
  setTurns(next: Turns): void;
  setAsking(next: Partial<Asking>): void;
  /** Changes rows, but for those that stay below what the engine works on: asides, and turns that it hasn't begun. */
  updateBegunRows(change: (rows: Rows) => Rows): void;
  /** The same in place, for what comes by the thousand. Those rows stand before `end`. */
  writeBegunRows(change: (rows: ChatMessage[], end: number) => void): void;
  /** Counts as work beside the turns until the returned function is called. */
  beginAside(): () => void;
  /** Runs `work` when what was lined up before it has been taken or refused: the engine gets it in the user's order. */
  inLine<T>(work: () => Promise<T>): Promise<T>;
}

export function createTab(options: DashboardTransportOptions): Tab {
  // One that was read and is empty may be known to the engine's page alone: then it is made anew.
  let conversation: Conversation = {
    ...named(options.ostrelSessionId),
    unused: options.ostrelSessionId !== null && options.transcript.rows().length === 0,
  };
  let turns = NO_TURNS;
  let asking = NOTHING_ASKED;
  let line: Promise<unknown> = Promise.resolve();
  const asides = new Set<object>();
  const view = createStore<DashboardTransportView>({ ...viewOf(turns, asking), backgroundPending: false });

  function show(): void {
    const { activeTurnRef, setIsLoading } = tab.options;
    activeTurnRef.current = activeTurn(turns);
    setIsLoading(isWorking(turns, isAsking(asking)));
    view.update((before) => withChanges(before, viewOf(turns, asking)));
  }

  const tab: Tab = {
    options,
    identity: {},
    session: runtimeSession(),
    savedModels: {},
    unreceipted: null,
    early: null,
    hear() {},
    away: false,
    mayAsk: false,
    missed: 'nothing',
    merged: null,
    looks: null,
    onEvent: null,
    routeOfTurn: new WeakMap(),
    orgRequestOfTurn: new WeakMap(),
    view,
    get conversation() {
      return conversation;
    },
    get turns() {
      return turns;
    },
    get asking() {
      return asking;
    },
    setConversation(next) {
      const isOther = next.storedId !== conversation.storedId;
      conversation = next;
      if (isOther) tab.options.setOstrelSessionId(next.storedId);
    },
    setTurns(next) {
      // The page may have begun a turn that isn't known here yet: nothing new must not take it away.
      if (next === turns) return;
      const left = turns.executing?.turn;
      // Whoever ended it otherwise has said so already.
      if (left?.status === 'running' && left !== next.executing?.turn) left.status = 'completed';
      turns = next;
      // Of a turn whose connection was lost only the store can say so.
      if (next.executing?.started && !next.executing.torn) next.executing.turn.onBegun?.();
      show();
    },
    setAsking(next) {
      asking = { ...asking, ...next };
      show();
    },
    updateBegunRows(change) {
      tab.options.transcript.stream((rows) => {
        const end = endOfBegunRows(rows, turns);
        if (end === rows.length) return change(rows);
        const begun = rows.slice(0, end);
        const changed = change(begun);
        return changed === begun ? rows : [...changed, ...rows.slice(end)];
      });
    },
    writeBegunRows(change) {
      tab.options.transcript.write((rows) => change(rows, endOfBegunRows(rows, turns)));
    },
    beginAside() {
      const work = {};
      const tell = () => view.update((before) => withChanges(before, { backgroundPending: asides.size > 0 }));
      asides.add(work);
      tell();
      return () => {
        asides.delete(work);
        tell();
      };
    },
    inLine(work) {
      const done = line.then(work);
      line = done.catch(() => {}); // Its own caller hears of the failure.
      return done;
    },
  };
  return tab;
}

export function endOfBegunRows(rows: Rows, turns: Turns): number {
  return endOfRowsAbove(turns.executing ? rowsBelow(turns) : notBegun(turns), rows, turns);
}

function endOfRowsAbove(others: readonly ChatTurn[], rows: Rows, turns: Turns): number {
  const below = others.map((turn) => rows.findLastIndex((row) => row.id === turn.userId));
  return Math.min(...below.filter((index) => index !== -1), endOfTurnRows(rows, turns.executing?.turn));
}

const isAsking = ({ questions, approval, secrets }: Asking): boolean =>
  questions.length > 0 || approval !== null || secrets.length > 0;

function viewOf(
  turns: Turns,
  { questions, approval, secrets }: Asking,
): Omit<DashboardTransportView, 'backgroundPending'> {
  return {
    activityKnown: turns.running !== null,
    engineTurn: turns.executing?.engineOwn === true,
    queueParked: turns.parked,
    engineRunning: turns.running === true,
    question: questions[0] ?? null,
    approval,
    secret: secrets[0] ?? null,
  };
}

/** A turn that the engine began by itself. */
export function engineTurn(tab: Tab): ChatTurn {
  const startIndex = endOfRowsAbove(rowsBelow(tab.turns), tab.options.transcript.rows(), tab.turns);
  return { ...createTurn('engine'), startIndex };
}

/** The engine says whether it is busy. */
export function reportRunning(tab: Tab, running: boolean): void {
  tab.setTurns(report(tab.turns, running, () => engineTurn(tab)));
}

export function noteMissed(tab: Tab): void {
  if (tab.missed === 'nothing') tab.missed = 'something';
}

/** Without one it fails as when the engine has lost the session. */
export function openSessionId({ session }: Tab): string {
  if (session.id === null) throw sessionNotFound();
  return session.id;
}

export const sessionNotFound = () =>
  Object.assign(new Error('session not found'), { code: DASHBOARD_ERROR.sessionNotFound });

export function assertRunOpen(tab: Tab): void {
  if (tab.options.runActivity?.closing) throw new Error('chat-run-closing');
}

/** Whether an engine that lacks the conversation may begin it anew: some store nothing of a first turn that failed. */
export function mayBeginAnew({ conversation, options }: Tab): boolean {
  const answers = options.transcript.rows().filter((row) => isBubbleMessage(row) && row.role === 'agent');
  const hasFailed = answers.length > 0 && answers.every((row) => isAssistantError(row) && !row.outcomeUnknown);
  return conversation.unused || (hasFailed && !options.isOfOtherEngine?.());
}

/** Requests that give the engine work name the profile, unless it is the default one. */
export function profileParam({ options: { profile } }: Tab): { profile?: string } {
  return profile && profile !== 'default' ? { profile } : {};
}
