import { createStore } from '../store.ts';

/** The window is being closed, or Quorvel is to start anew. */
export type Ending = 'quit' | 'restart';

/** Something that would end with Quorvel. */
export interface Loss {
  /** A paragraph of the question. */
  text: string;
  /** Runs after the yes, and Quorvel waits for it. Where it fails Quorvel stays, and whoever failed has to say why. */
  save?(): Promise<unknown>;
}

interface QuitQuestion {
  ending: Ending;
  losses: readonly Loss[];
  /** The answer was yes, and what can be saved is being saved. */
  saving: boolean;
  answer(yes: boolean): void;
}

const readers = new Set<(ending: Ending) => Loss | undefined>();

/** The question that stands over the window; null for none. */
export const quitQuestion = createStore<QuitQuestion | null>(null);

/** Has the question name what `read` finds when it is put, until the returned function is called. */
export function nameInQuitQuestion(read: (ending: Ending) => Loss | undefined): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

export const lossesOf = (ending: Ending): Loss[] => [...readers].flatMap((read) => read(ending) ?? []);

/** Asks the user, if anything would be lost. True: Quorvel may end now. */
export async function mayQuit(ending: Ending): Promise<boolean> {
  if (quitQuestion.get()) return false; // The user is being asked already.
  const losses = lossesOf(ending);
  if (losses.length === 0) return true;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const question = { ending, losses, saving: false, answer: resolve };
  quitQuestion.set(question);
  try {
    if (!(await promise)) return false;
    quitQuestion.set({ ...question, saving: true });
    await Promise.all(losses.map(({ save }) => save?.()));
    return true;
  } catch (error) {
    console.warn('[quit] something could not be saved', error);
    return false;
  } finally {
    quitQuestion.set(null);
  }
}
