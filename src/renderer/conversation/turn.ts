export type VoiceReceipt = 'accepted' | 'not-submitted' | 'unconfirmed';
export type CorrectionStatus = 'received' | 'not-current' | 'unsupported' | 'unconfirmed';
export type Corrector = (correctionId: string, text: string) => Promise<CorrectionStatus>;

/**
 * One exchange in flight. A tab's page, actions and transport share the record of the active turn by reference:
 * whoever ends the turn writes its status into it.
 */
export interface ChatTurn {
  /** At most 128 characters. */
  readonly turnId: string;
  /** The id that the turn's user row takes: the prefix given to `createTurn`, a hyphen and a unique part. */
  readonly userId: string;
  /** The transcript's length when the turn became active. */
  startIndex: number;
  status: 'running' | 'completed' | 'failed' | 'interrupted';
  /** When its prompt left for the engine, in seconds since 1970. */
  sentAt?: number | undefined;
  /** The engine's own id of it, by its receipt. */
  engineTurnId?: string | undefined;
  /** Nobody knows whether the engine has its prompt. */
  inDoubt?: true;
  /** The engine took an image that was sent into a running turn. */
  onImageInterjectionAccepted?: () => void;
  /** Its prompt has left for the engine, or was refused there. */
  onSent?: () => void;
  /** The engine has begun it. Some store the prompt only when it ends. */
  onBegun?: () => void;
  onVoiceReceipt?: (receipt: VoiceReceipt) => void;
  /** Binds a turn that a voice call submitted to its engine turn. */
  onVoiceExecution?: (correct: Corrector) => void;
}

/** A tab's slot for its active turn. */
export interface ActiveTurnRef {
  current: ChatTurn | null;
}

type TurnPrefix =
  | 'user'
  | 'user-btw'
  | 'user-redirect'
  | 'user-approve'
  | 'user-deny'
  | 'slash'
  | 'request'
  | 'engine'
  | 'image-interjection'
  | 'user-voice-task';

export function createTurn(prefix: TurnPrefix): ChatTurn {
  const unique = crypto.randomUUID();
  return { turnId: `turn-${unique}`, userId: `${prefix}-${unique}`, startIndex: 0, status: 'running' };
}

/** Whether the row is one that a turn of these prefixes took. Every other prefix of the user's begins with "user", too. */
export const isSaidAs = ({ id }: { id: string }, ...prefixes: Exclude<TurnPrefix, 'user'>[]): boolean =>
  prefixes.some((prefix) => id.startsWith(`${prefix}-`));

/** What the user says within a turn, to steer it or to answer the agent. */
export const isSaidIntoTurn = (row: { id: string }): boolean =>
  isSaidAs(row, 'user-redirect', 'user-approve', 'user-deny');

/** The copy of a turn that goes into the active-turn slot. `length` is the transcript's before the turn's user row. */
export function activateTurn(turn: ChatTurn, length: number): ChatTurn {
  return { ...turn, startIndex: length, status: 'running' };
}
