import type { ModelRuntimeTransactionOutcome } from '../../shared/models/model-change.ts';
import { t as translate } from '../i18n/index.ts';
import { dismissToast, toast } from '../ui/index.ts';
import { modelSwitchFailureText } from './switch-texts.ts';

/** By then the user wonders what the change waits for. */
const SLOW_MS = 4000;

const t = (key: string, values?: Record<string, string>) => translate(key, undefined, values);
/** Whose change the notice of a profile speaks of. */
const spokenOf = new Map<string, Promise<unknown>>();

/** Calls `tell` when a change of the default model is held up by the agent's work. Call the answer once it is through. */
export function whenKeptWaiting(profile: string, tell: () => void): () => void {
  let isThrough = false;
  const slow = setTimeout(async () => {
    const waits = await window.ostrelAPI.isEngineRenewalWaiting(profile).catch(() => false); // Only chooses the words.
    if (waits && !isThrough) tell();
  }, SLOW_MS);
  return () => {
    isThrough = true;
    clearTimeout(slow);
  };
}

interface DefaultChange {
  profile: string;
  /** As the notices call it. */
  model: string;
  /** Says from the start what is done, and at the end how it went. Else only a change that has to wait is told of. */
  isAnnounced?: boolean;
}

/**
 * Resolves with the outcome of a change of the default model, or with "waiting" once a notice tells that it waits for the
 * agent's work. The notice then also tells how it ends.
 */
export function tellOfDefault(
  { profile, model, isAnnounced = false }: DefaultChange,
  change: Promise<ModelRuntimeTransactionOutcome>,
): Promise<ModelRuntimeTransactionOutcome | 'waiting' | undefined> {
  const id = `default-model-${profile}`;
  const isTold = () => spokenOf.get(id) === change;
  function tell(stage: 'setting' | 'waiting'): void {
    spokenOf.set(id, change);
    toast(t(`modelChoice.${stage}`, { model }), { id, durationMs: null });
  }
  if (isAnnounced) tell('setting');
  return new Promise((resolve) => {
    const isThrough = whenKeptWaiting(profile, () => {
      tell('waiting');
      resolve('waiting');
    });
    void change
      .catch((error) => void console.warn('[model-switch] no outcome', error))
      .then((outcome) => {
        isThrough();
        resolve(outcome ?? undefined);
        if (!isTold()) return;
        spokenOf.delete(id);
        if (outcome?.code === 'given-way') return dismissToast(id);
        // What went wrong takes a while to read, and the user may have looked away.
        if (!outcome?.ok) toast(modelSwitchFailureText(outcome ?? undefined, t), { id, tone: 'bad', durationMs: null });
        else toast(t('modelChoice.done', { model }), { id, tone: 'ok' });
      });
  });
}
