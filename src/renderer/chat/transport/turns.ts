import type { ChatTurn } from '../rows/index.ts';

/** The turn that the engine works on. What the engine streams belongs to it, whatever the user does meanwhile. */
export interface Execution {
  readonly turn: ChatTurn;
  /** The engine began it by itself, for instance when a background process ended. */
  readonly engineOwn: boolean;
  /** The engine said that it began. Reports from before that are about earlier work. */
  readonly started: boolean;
  /** The connection was lost under it: its end may have been told to nobody. */
  readonly torn?: boolean;
  /** The engine's own id of the turn. */
  readonly engineTurnId?: string;
  /** What was taken before it, and ended as unheard. */
  readonly before?: readonly ChatTurn[];
}

/**
 * Who works in a tab. A turn is prepared, then executed, or accepted behind other work and executed after it.
 * All changes are the functions below; each gives a new record.
 */
export interface Turns {
  /** From the user's Enter to the engine's receipt, in this order. */
  readonly preparing: readonly ChatTurn[];
  readonly executing: Execution | null;
  /** Accepted by the engine behind other work, in this order. */
  readonly waiting: readonly ChatTurn[];
  /** The work before the first waiting turn has ended: the next start is its own. */
  readonly waitingIsNext: boolean;
  /** The engine has been seen to call a turn at its start as in its prompt's receipt. Others needn't. */
  readonly idsHold: boolean;
  /** Which of these the engine has answered when is a guess, until the store was read. */
  readonly unsure: readonly ChatTurn[];
  /** They never began, while the engine still has something to say of the turn before them. */
  readonly cancelled: readonly ChatTurn[];
  /** Whether the engine is busy, in its own words; null while it has said nothing. */
  readonly running: boolean | null;
  /** The user stopped: queued messages wait until the user goes on. */
  readonly stopped: boolean;
  /** Queued messages wait, because the user stopped or the connection was lost. */
  readonly parked: boolean;
}

export const NO_TURNS: Turns = {
  preparing: [],
  executing: null,
  waiting: [],
  waitingIsNext: false,
  idsHold: false,
  unsure: [],
  cancelled: [],
  running: null,
  stopped: false,
  parked: false,
};

/** The turn that the page shows as its active one. */
export function activeTurn({ executing, preparing }: Turns): ChatTurn | null {
  return executing?.turn.status === 'running' ? executing.turn : (preparing.at(-1) ?? null);
}

/** Whether the tab works. While the engine asks the user something, it doesn't. */
export function isWorking(turns: Turns, asking: boolean): boolean {
  const executes = turns.executing?.turn.status === 'running' && !asking;
  return executes || notBegun(turns).length > 0;
}

/** Turns whose rows stand in the transcript already, although the engine hasn't begun them. */
export function notBegun({ preparing, waiting }: Turns): readonly ChatTurn[] {
  return [...waiting, ...preparing];
}

/** Turns whose rows stand below all that the engine has to say now. */
export function rowsBelow(turns: Turns): readonly ChatTurn[] {
  return [...turns.cancelled, ...notBegun(turns)];
}

/** Whether the engine works for this tab, or is about to. */
export function hasWork({ executing, waiting }: Turns): boolean {
  // Of a prompt that was stopped before it began, some engines say nothing more.
  return waiting.length > 0 || executing?.started === true || executing?.turn.status === 'running';
}

/** The engine streams nothing, and is about to stream nothing that it has taken already. */
export function isQuiet({ executing, waiting, running }: Turns): boolean {
  return waiting.length === 0 && (executing === null || (executing.torn === true && running === false));
}

export function prepare(turns: Turns, turn: ChatTurn): Turns {
  return turns.preparing.includes(turn) ? turns : { ...turns, preparing: [...turns.preparing, turn] };
}

export function release(turns: Turns, turn: ChatTurn): Turns {
  return { ...turns, preparing: turns.preparing.filter((it) => it !== turn) };
}

/** The prompt never got there. What the engine may still say of earlier work doesn't answer it. */
export function keepBack(turns: Turns, turn: ChatTurn): Turns {
  const mayHearMore = turns.preparing.includes(turn) && turns.running !== false;
  const released = release(turns, turn);
  return mayHearMore ? keepBelow(released, turn) : released;
}

/** Its rows stand below all that the engine still says of the turn before it. */
export function keepBelow(turns: Turns, turn: ChatTurn): Turns {
  return { ...turns, cancelled: [...turns.cancelled, turn] };
}

/**
 * The engine took the prompt. Behind other work it waits, even if the engine doesn't call it queued. `hasAnswered`: a turn
 * has ended meanwhile, be it this one or another.
 */
export function accept(turns: Turns, turn: ChatTurn, queuedByEngine: boolean, hasAnswered = false): Turns {
  const released = release(turns, turn);
  const { waiting } = turns;
  if (!queuedByEngine && !hasWork(turns)) {
    const isUnsure = hasAnswered && !(turns.idsHold && turn.engineTurnId !== undefined);
    const unsure = isUnsure ? [...turns.unsure, turn] : turns.unsure;
    return { ...released, executing: { turn, engineOwn: false, started: false }, unsure, cancelled: [], running: true };
  }
  // A stop that came after the prompt takes it out of the engine's queue.
  if (turn.status !== 'running') return released;
  // Some say so even at rest.
  const waitingIsNext = waiting.length > 0 ? turns.waitingIsNext : turns.executing === null;
  return { ...released, waiting: [...waiting, turn], waitingIsNext };
}

/** The engine refuses a prompt that counted as taken. */
export function withdraw(turns: Turns, turn: ChatTurn): Turns {
  const isNext = turns.executing?.turn === turn && !turns.executing.started;
  return {
    ...turns,
    ...(isNext ? { executing: null, running: false } : { cancelled: [...turns.cancelled, turn] }),
    waiting: turns.waiting.filter((it) => it !== turn),
  };
}

/** "message.start". `engineTurn` makes the turn when nobody here asked for one. */
export function start(given: Turns, engineTurnId: string | undefined, engineTurn: () => ChatTurn): Turns {
  const turns = hasEndedUnheard(given, engineTurnId) ? finish(given) : given;
  const { executing, waitingIsNext, waiting } = turns;
  const first = executing || !waitingIsNext ? undefined : waiting[0];
  // The engine may have work of its own before it.
  const next = first && (!turns.idsHold || isSame(first.engineTurnId, engineTurnId)) ? first : undefined;
  const begun = executing ?? { turn: next ?? engineTurn(), engineOwn: next === undefined };
  const isNamed = engineTurnId !== undefined && begun.turn.engineTurnId === engineTurnId;
  const isSure = (turns.unsure.length === 0 && (isNamed || !first)) || turns.unsure.includes(begun.turn);
  return {
    ...turns,
    idsHold: turns.idsHold || isNamed,
    unsure: isSure ? turns.unsure : [...turns.unsure, begun.turn],
    executing: { ...begun, started: true, ...(engineTurnId !== undefined && { engineTurnId }) },
    waiting: waiting.filter((turn) => turn !== next),
    waitingIsNext: false,
    running: true,
  };
}

/** Whether the start of this turn means that the one before has ended without a word to this tab. */
export function hasEndedUnheard({ executing, running }: Turns, engineTurnId: string | undefined): boolean {
  return isOther(executing, engineTurnId) || (executing?.torn === true && running === false);
}

/** An engine runs one turn at a time, so the start of another one means that the end of this one got lost. */
export function isOther(executing: Execution | null, engineTurnId: string | undefined): boolean {
  return !isSame(executing?.engineTurnId, engineTurnId);
}

/** Engines that give their turns no ids have none to tell apart. */
const isSame = (one: string | undefined, other: string | undefined): boolean =>
  one === undefined || other === undefined || one === other;

/** "message.complete". */
export function finish(turns: Turns): Turns {
  return { ...turns, executing: null, waitingIsNext: turns.waiting.length > 0, cancelled: [], running: false };
}

/** The engine says whether it is busy. */
export function report(turns: Turns, running: boolean, engineTurn: () => ChatTurn): Turns {
  if (!running) {
    // Only the store knows how it ended.
    if (turns.executing?.torn) return { ...turns, running: false };
    // A turn that hasn't begun is still to come: this report is older than its prompt.
    const ended = turns.executing === null || turns.executing.started;
    const idle = ended ? finish(turns) : turns;
    return { ...idle, running: false, parked: turns.stopped };
  }
  // What was torn has ended: this is about the next turn, whose start is still to be told.
  if (turns.executing?.torn && turns.running === false) return turns;
  if (turns.executing) return { ...turns, executing: { ...turns.executing, started: true }, running: true };
  if (turns.waiting.length > 0 && turns.waitingIsNext) return { ...turns, running: true };
  return { ...turns, executing: { turn: engineTurn(), engineOwn: true, started: true }, running: true };
}

/** The engine rests, and yet a prompt that it has taken waits. */
export function isOverdue({ executing, waiting, running }: Turns): boolean {
  return executing === null && waiting.length > 0 && running !== true;
}

/** What waited has ended unheard, or never will. */
export function takeOverdue(turns: Turns): Turns {
  const turn = turns.waiting.at(-1);
  if (!turn) return turns;
  const executing = { turn, engineOwn: false, started: true, torn: true, before: turns.waiting.slice(0, -1) };
  return { ...turns, executing, waiting: [], waitingIsNext: false, idsHold: false, running: false };
}

/** The store has told which turns have their answers. The others are still to come. */
export function settle(turns: Turns, unanswered: readonly ChatTurn[]): Turns {
  for (const turn of unanswered) turn.status = 'running';
  const waiting = [...unanswered, ...turns.waiting];
  return { ...turns, unsure: [], waiting, waitingIsNext: turns.executing === null && waiting.length > 0 };
}

/** The user stopped. What the engine executes ends with the engine's word. */
export function stop(turns: Turns): Turns {
  const [next] = turns.waitingIsNext ? turns.waiting : [];
  // Between two turns the next one may be on its way already.
  const executing = turns.executing ?? (next ? { turn: next, engineOwn: false, started: false } : null);
  const cancelled = executing ? rowsBelow(turns).filter((turn) => turn !== next) : [];
  const left = { preparing: [], waiting: [], waitingIsNext: false };
  return { ...turns, ...left, executing, cancelled, stopped: true, parked: true };
}

export function cancelWaiting(turns: Turns): Turns {
  return { ...turns, waiting: [], waitingIsNext: false, cancelled: [...turns.cancelled, ...turns.waiting] };
}

/** Queued messages wait until the user goes on. */
export function park(turns: Turns): Turns {
  return { ...turns, stopped: true, parked: true };
}

export function resumeQueue(turns: Turns): Turns {
  return turns.stopped || turns.parked ? { ...turns, stopped: false, parked: false } : turns;
}

/** The connection is lost: what the engine does is unknown until it says so again. */
export function disconnect(turns: Turns): Turns {
  const executing = turns.executing && { ...turns.executing, torn: true };
  return { ...turns, executing, running: null, parked: true };
}

/**
 * Nothing more will be heard of the engine's work, unless it is joined again. The prompt being prepared hears of it by
 * its own request.
 */
export function abandon(turns: Turns): Turns {
  const cancelled = turns.cancelled.filter((turn) => !turn.inDoubt);
  return { ...turns, executing: null, waiting: [], waitingIsNext: false, cancelled, running: null };
}
