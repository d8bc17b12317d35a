import { getLocale, t } from '../../i18n/index.ts';
import type { Sending } from '../outbox/index.ts';
import { type ChatAttachment, type ChatTurn, createTurn } from '../rows/index.ts';

/** A prompt on its way out of a chat page, or waiting for its turn. */
export interface OwnedRequest {
  readonly text: string;
  readonly attachments: readonly ChatAttachment[];
  readonly requestId: string;
  /** In which order the page made its requests: 1, 2, 3, … */
  readonly order: number;
  /** Waits for the user; at the head it holds up the whole queue. */
  readonly held?: boolean;
  /** Not to be sent before this reading of `performance.now()`, which no change of the clock moves. */
  readonly retryAt?: number;
  /** How often the engine was too busy for it. */
  readonly busyFailures?: number;
  /** A side question, which is no turn. */
  readonly kind?: 'background';
  /** What the user wrote, where the text is a prompt that was made of it. */
  readonly typed?: string;
  /** The turn that ran then. What waits in the queue it didn't take. */
  readonly offeredTo?: ChatTurn | null;
  /** Shown in the queue in place of the text. */
  readonly displayText?: string;
  /** The task of a voice call that this request carries; it must hear on every way out what became of it. */
  readonly voiceTurn?: ChatTurn;
  /** Goes to the model as it is, never read as a command. */
  readonly directModelPrompt?: boolean;
}

export function makeOwnedRequest(
  order: number,
  text: string,
  attachments: readonly ChatAttachment[] = [],
): OwnedRequest {
  return { text, attachments, requestId: createTurn('request').turnId, order };
}

/** What the user gets back if the engine never has it, and by which prompt the engine's store knows it. */
export function sendingOf({ text, typed, kind, attachments }: OwnedRequest): Sending {
  const written = kind === 'background' ? `/btw ${text}` : (typed?.replace(/^💭 /, '/btw ') ?? text);
  return { text: written, attachments, ...(written !== text && { prompt: text }) };
}

export function queuedText({ displayText, typed, voiceTurn, text }: OwnedRequest): string {
  return displayText ?? typed ?? (voiceTurn ? t('chat.voiceTask.queued', getLocale(), { text }) : text);
}
