import { t } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import { ContinuousChatBusyError } from '../failures/index.ts';
import { type ChatAttachment, type ChatTurn, createTurn } from '../rows/index.ts';
import type { Stop } from '../transport/index.ts';

interface InterjectionDeps {
  /** A test whether the chat, its model and its connection are still those of now; nothing when no work may begin. */
  lease(): (() => boolean) | undefined;
  /** Null when nobody knows. */
  takesImages(): Promise<boolean | null>;
  isAnswering(): boolean;
  captureStop(): Stop | undefined;
  abort(): void;
  send(prompt: string, attachments: readonly ChatAttachment[], turn: ChatTurn, shown: string): Promise<unknown>;
  tell(text: string): void;
}

/** On the legacy road a stopped request ends only a moment after its turn. */
const ENDING_MS = 2000;

/** What the engine gets: the wish to go on, and the user's words. */
export const interjectionPrompt = (text: string): string => `${t('turns.interjection.prompt')}\n${text}`.trim();

/**
 * A running turn takes words, but no pictures: it is stopped, and the pictures go out with the wish to go on. True
 * only when the engine took them.
 */
export async function interruptWithImage(
  deps: InterjectionDeps,
  text: string,
  attachments: readonly ChatAttachment[],
): Promise<boolean> {
  const isCurrent = deps.lease();
  if (!isCurrent) return false;
  const refuse = (key: string) => {
    if (isCurrent()) deps.tell(t(key));
    return false;
  };
  const stop = deps.captureStop();
  let accepted = false;
  try {
    if ((await deps.takesImages()) === false) return refuse('turns.interjection.blind');
    if (!isCurrent()) return false;
    // What a precise stop doesn't end, the plain one does.
    if (deps.isAnswering() && !(await stop?.().catch(() => false))) deps.abort();
    const stoppedAt = performance.now();
    while (deps.isAnswering() && performance.now() - stoppedAt < ENDING_MS) await pause(50);
    if (!isCurrent() || deps.isAnswering()) return refuse('turns.interjection.stillRunning');

    const onImageInterjectionAccepted = () => {
      if (!accepted && isCurrent()) deps.tell(t('turns.interjection.accepted'));
      accepted = true;
    };
    await deps.send(
      interjectionPrompt(text),
      attachments,
      { ...createTurn('image-interjection'), onImageInterjectionAccepted },
      text,
    );
    return accepted;
  } catch (error) {
    return refuse(
      error instanceof ContinuousChatBusyError ? 'turns.interjection.busy' : 'turns.interjection.unconfirmed',
    );
  }
}
