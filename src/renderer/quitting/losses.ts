import { t } from '../i18n/index.ts';
import { pause } from '../pause.ts';
import { createStore } from '../store.ts';

/** What the user has asked for: each of these ends this run of Quorvel, or may. */
export type Ending = 'quit' | 'restart' | 'sign-in' | 'sign-out' | 'switch-identity' | 'delete-account';

/** Whoever leaves a data root in these ways finds again what was typed, as soon as they come back to it. */
export const keepsWords = (ending: Ending): boolean => ['sign-in', 'sign-out', 'switch-identity'].includes(ending);

/** Something that would end with Quorvel. */
export interface Loss {
  /** A paragraph of the question. */
  text: string;
  /** These are answers, which the engines are at, too. */
  isAnswers?: true;
  saving?: {
    /** Runs after the yes, and Quorvel waits for it. */
    save(): Promise<unknown>;
    /** In place of `text` where it fails, or hangs. */
    failed: string;
  };
}

/** The yes to "asked" begins the saving, the yes to "unsaved" ends Quorvel without it. */
type Step = 'asked' | 'saving' | 'unsaved';

interface QuitQuestion {
  ending: Ending;
  step: Step;
  texts: readonly string[];
  answer(yes: boolean): void;
}

/** From then on the user needn't wait for what is being saved. */
const PATIENCE_MS = 5000;

/** One that is slow to say what it is at holds nobody up. */
const ENGINE_PATIENCE_MS = 1000;
/** Some systems start a program for each look at a gateway. */
const GATEWAY_PATIENCE_MS = 5000;
const FIRST_LOOK_MS = 1000;
const NEXT_LOOK_MS = 5000;

const readers = new Set<(ending: Ending) => Loss | undefined>();

/** The question that stands over the window; null for none. */
export const quitQuestion = createStore<QuitQuestion | null>(null);

/** Has the question name what `read` finds when it is put, until the returned function is called. */
export function nameInQuitQuestion(read: (ending: Ending) => Loss | undefined): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

const lossesOf = (ending: Ending): Loss[] => [...readers].flatMap((read) => read(ending) ?? []);

const isEngineAtWork = () => window.ostrelAPI.isServerAtWork().catch(() => false);
const isAgentAtWork = () => window.ostrelAPI.isAgentAtWork().catch(() => false);

/** What goes on after an answer, as far as is known: closing can't wait for an engine's word unless something may be lost. */
let goesOn = false;
let isWatching = false;

/** An answer has ended, and helpers may work on: looks after them until they have ended, too. */
export async function watchBackground(): Promise<void> {
  if (isWatching) return;
  isWatching = true;
  let wait = FIRST_LOOK_MS;
  do {
    await pause(wait);
    goesOn = await isEngineAtWork();
    wait = NEXT_LOOK_MS;
  } while (goesOn);
  isWatching = false;
}

const endsEngines = (ending: Ending) => ending !== 'quit' || !window.shellInfo?.outlivesWindow;

export const mayLoseByClosing = () => lossesOf('quit').length > 0 || (goesOn && endsEngines('quit'));

/** These end the gateways, too, and say nothing else of schedules and messengers. */
const endsGateways = (ending: Ending) => ending === 'sign-in' || ending === 'switch-identity';

/** Helpers and programs that work on after their answer, also for a chat that is in no tab any more. */
async function isBackgroundEnding(ending: Ending, losses: readonly Loss[]): Promise<boolean> {
  if (!endsEngines(ending) || losses.some(({ isAnswers }) => isAnswers)) return false;
  const [answer, patience] = endsGateways(ending)
    ? [isAgentAtWork(), GATEWAY_PATIENCE_MS]
    : [isEngineAtWork(), ENGINE_PATIENCE_MS];
  return (await Promise.race([answer, pause(patience)])) === true;
}

let isAsking = false;

/** Asks the user, if anything would be lost. True: Quorvel may end now. */
export async function mayQuit(ending: Ending): Promise<boolean> {
  if (isAsking) return false;
  isAsking = true;
  try {
    const losses = lossesOf(ending);
    if (await isBackgroundEnding(ending, losses)) losses.push({ text: t('common.quitting.background') });
    return losses.length === 0 || (await agree(ending, losses));
  } finally {
    isAsking = false;
  }
}

async function agree(ending: Ending, losses: readonly Loss[]): Promise<boolean> {
  const unsaved = new Set(losses);
  const ask = (step: Step): Promise<boolean> => {
    const { promise, resolve: answer } = Promise.withResolvers<boolean>();
    const texts = losses.flatMap((loss) => {
      if (step !== 'unsaved') return loss.text;
      return unsaved.has(loss) ? (loss.saving?.failed ?? loss.text) : [];
    });
    quitQuestion.set({ ending, step, texts, answer });
    return promise;
  };
  async function save(loss: Loss): Promise<void> {
    if (!loss.saving) return;
    await loss.saving.save();
    unsaved.delete(loss);
  }

  const { promise: ended, resolve: end } = Promise.withResolvers<boolean>();
  let isOpen = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** The last save can still end it. */
  function offerToLose(): void {
    if (isOpen) void ask('unsaved').then(end);
  }
  try {
    if (!(await ask('asked'))) return false;
    void ask('saving').then(end);
    timer = setTimeout(offerToLose, PATIENCE_MS);
    Promise.all(losses.map(save)).then(
      () => end(true),
      (error) => {
        console.warn('[quit] something could not be saved', error);
        clearTimeout(timer);
        offerToLose();
      },
    );
    return await ended;
  } finally {
    isOpen = false;
    clearTimeout(timer);
    quitQuestion.set(null);
  }
}
