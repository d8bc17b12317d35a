import { t } from '../../i18n/index.ts';
import { pause } from '../../pause.ts';
import type { Outbox, Sending } from '../outbox/index.ts';
import { type ChatMessage, historyIdOf, isBubbleMessage, isSaidAs } from '../rows/index.ts';
import { type DashboardChatTransport, LOOK_AFTER_MS, type Transcript } from '../transport/index.ts';
import type { PageStore } from './state.ts';

interface LookingDeps {
  outbox: Outbox;
  store: PageStore;
  transcript: Transcript;
  transport(): Pick<DashboardChatTransport, 'catchUp' | 'endLooking' | 'isAtRest' | 'keepBelow'>;
  now(): { profile: string; engineIsOurs: boolean; isAway(): boolean };
  /** Gives a test whether the chat is still that of this moment. */
  lease(): () => boolean;
  tell(text: string): void;
}

type Returned = Awaited<ReturnType<Outbox['settle']>>['back'];

/** How often an engine elsewhere is asked about what came back: a line that was cut may bring it late. */
const LATE_LOOKS = 3;

/**
 * Finds out what became of messages that left, and of which nobody knows whether the engine has them. It looks until
 * the store holds them, or is proved to lack them: then they come back into the field.
 */
export function createLooking({ outbox, store, transcript, transport, now, lease, tell }: LookingDeps) {
  let isLooking = false;

  async function look(isCurrent: () => boolean): Promise<void> {
    let late = 0;
    for (let round = 0; isCurrent(); round++) {
      const comesLate = !now().engineIsOurs && outbox.hasReturned() && late < LATE_LOOKS;
      if (!outbox.hasDoubts() && !comesLate) return;
      await pause(LOOK_AFTER_MS[round] ?? LOOK_AFTER_MS.at(-1) ?? 0);
      if (!isCurrent()) return;
      if (now().isAway()) {
        round = 0; // The store of another engine lacks what this one may have.
        continue;
      }
      const isLast = round >= (outbox.endsWithTurn(now().engineIsOurs) ? 1 : LOOK_AFTER_MS.length - 1);
      const isProof = isLast && (await transport().isAtRest());
      // While that engine is at work, its queue may hold what came back.
      if (isProof && !outbox.hasDoubts()) late++;
      // A store that can't be read is asked again.
      const settled = await outbox.settle(now().engineIsOurs, isProof).catch(() => undefined);
      if (settled && settled.news > 0) await transport().catchUp(true);
      if (settled && settled.back.length > 0) withdraw(settled.back);
    }
  }

  /** They stand in the field now, and nowhere else. */
  function withdraw(messages: Returned): void {
    transcript.update((rows) => messages.reduce(withoutMessage, rows));
    const { sessionId } = store.get();
    const prompts = messages.map(({ text, prompt = text }) => prompt);
    const since = Math.min(...messages.map(({ sentAt }) => sentAt));
    if (sessionId !== null)
      window.ostrelAPI.withdrawSessionLocalErrors(sessionId, prompts, since, now().profile).catch(() => {}); // Only a note.
    tell(t('errors.cameBack'));
  }

  /** Some engines store a question only when they have answered it. Nobody must think that it is to be asked again. */
  function showUnseen(): void {
    for (const { sending, turn } of outbox.takeUnseen()) {
      const { text, prompt, attachments } = sending;
      const row = {
        ...{ id: turn.userId, role: 'user' as const, content: text, turnId: turn.turnId },
        ...(prompt !== undefined && { prompt }),
        ...(attachments.length > 0 && { attachments }),
      };
      const last = transcript.rows().at(-1);
      transcript.update((rows) => (rows.some((known) => isNoteOf(sending, known)) ? rows : [...rows, row]));
      const isAnswered = !last || (isBubbleMessage(last) && last.role === 'agent');
      if (!isAnswered) transport().keepBelow(turn);
    }
  }

  /** To be called whenever the chat has come to rest. */
  return async (): Promise<void> => {
    showUnseen();
    if (isLooking) return;
    isLooking = true;
    await look(lease()).finally(() => {
      isLooking = false;
    });
    transport().endLooking();
  };
}

/** The rows without a message that the engine never got, and without its failure. */
function withoutMessage(rows: readonly ChatMessage[], { text, prompt, turn, joined }: Returned[number]) {
  if (!joined && rows.some(({ id }) => id === turn?.userId))
    return rows.filter((row) => !('turnId' in row) || row.turnId !== turn?.turnId);
  const at = rows.findLastIndex((row) => isNoteOf({ text, prompt }, row));
  const next = rows[at + 1];
  const failure = next && isBubbleMessage(next) && next.role === 'agent' && next.error && isNote(next);
  return at === -1 ? rows : rows.toSpliced(at, failure ? 2 : 1);
}

const isNoteOf = ({ text, prompt }: Pick<Sending, 'text' | 'prompt'>, row: ChatMessage): boolean =>
  isBubbleMessage(row) && row.role === 'user' && [text, prompt].includes(row.content) && isNote(row);

/** What was said into a running turn, or what this application notes in a stored conversation. */
const isNote = (row: ChatMessage): boolean => isSaidAs(row, 'user-redirect') || historyIdOf(row) < 0;
