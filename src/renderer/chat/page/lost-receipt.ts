import { learnWhetherTaken } from '../outbox/index.ts';
import type { ChatTurn } from '../rows/index.ts';
import { type DashboardChatTransport, type RedirectOutcome, readNewestItems } from '../transport/index.ts';
import type { PageStore } from './state.ts';

interface ReceiptDeps {
  store: PageStore;
  transport(): Pick<DashboardChatTransport, 'catchUp'>;
  now(): { profile: string; engineIsOurs: boolean };
  showRedirect(text: string): void;
}

/** Finds out what became of a text that was said to a running turn, in seconds, and of which no receipt came. */
export function createReceiptFinder({ store, transport, now, showRedirect }: ReceiptDeps) {
  return async (text: string, sentAt: number, turn: ChatTurn | null): Promise<RedirectOutcome> => {
    const { engineIsOurs: isHere, profile } = now();
    const read = () => readNewestItems(store.get().sessionId, profile);
    const fate = await learnWhetherTaken({ text, sentAt, turn, isHere, read });
    // Once the turn has ended, the transcript takes it from the store.
    if (fate === 'redirected' && turn?.status === 'running') showRedirect(text);
    else if (fate === 'redirected') void transport().catchUp();
    return fate;
  };
}
