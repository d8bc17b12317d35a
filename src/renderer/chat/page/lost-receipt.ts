import { learnWhetherTaken, type Outbox } from '../outbox/index.ts';
import type { ChatTurn } from '../rows/index.ts';
import type { DashboardChatTransport, RedirectOutcome } from '../transport/index.ts';

interface ReceiptDeps {
  outbox: Pick<Outbox, 'isStored' | 'doubt'>;
  transport(): Pick<DashboardChatTransport, 'catchUp'>;
  now(): { engineIsOurs: boolean };
  showRedirect(text: string): void;
}

/** Finds out what became of a text that was said to a running turn, and of which no receipt came. */
export function createReceiptFinder({ outbox, transport, now, showRedirect }: ReceiptDeps) {
  return async (
    { requestId, text }: { requestId: string; text: string },
    turn: ChatTurn | null,
  ): Promise<RedirectOutcome> => {
    outbox.doubt(requestId);
    const fate = await learnWhetherTaken(turn, () => outbox.isStored(requestId, now().engineIsOurs));
    // Once the turn has ended, the transcript takes it from the store.
    if (fate === 'redirected' && turn?.status === 'running') showRedirect(text);
    else if (fate === 'redirected') void transport().catchUp(true);
    if (fate !== 'unknown' || !turn) return fate;
    // Looked for like a message that left: once the engine rests, it is in the store or back in the field.
    showRedirect(text);
    return 'redirected';
  };
}
