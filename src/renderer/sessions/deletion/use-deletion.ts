import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { SessionDeletionPreview } from '../../../shared/history/items.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { type DeletionStatus, readPreview, type SessionDeletionRequest, sendDeletion } from './exchange.ts';

export interface DeletionOptions {
  /** Taken once; another request needs another dialog. */
  request: SessionDeletionRequest;
  /** Whether the caller still wants the results. When it doesn't, replies are dropped and nothing is sent. */
  current(): boolean;
  /** The caller closes the dialog. */
  onDeleted(ids: string[]): void;
  /** What the caller shows of ownership is stale; with `resultUnknown`, its rows may be too. */
  onScopeChanged?(resultUnknown?: boolean): void;
}

interface Step {
  name: 'checking' | 'asking' | 'sending';
  preview?: SessionDeletionPreview;
  /** Stays in view above a fresh preview. */
  status?: DeletionStatus;
}

/** The two steps of a deletion: a preview, then the deletion of exactly that. */
export function useDeletion(options: DeletionOptions) {
  const [request] = useState(options.request);
  const [step, setStep] = useState<Step>({ name: 'checking' });
  const latest = useRef<DeletionOptions | undefined>(options);
  const inFlight = useRef(false);

  useEffect(() => {
    latest.current = options;
    return () => {
      latest.current = undefined;
    };
  });

  const checked = useEffectEvent((answer: SessionDeletionPreview | DeletionStatus) => {
    if (!options.current()) return;
    if (typeof answer !== 'string') return setStep({ name: 'asking', preview: answer, status: step.status });
    setStep({ name: 'asking', status: answer });
    if (answer === 'changed') options.onScopeChanged?.();
  });
  const checking = step.name === 'checking';
  const refused = step.status === 'changed';
  useEffect(() => {
    if (!checking) return;
    let wanted = true;
    // After a refusal the fresh preview itself shows what has changed, and asks for consent anew.
    void readPreview(refused ? { ...request, folders: undefined } : request).then(
      (answer) => wanted && checked(answer),
    );
    return () => {
      wanted = false;
    };
  }, [checking, refused, request]);

  async function confirm(): Promise<void> {
    if (!step.preview || inFlight.current || !options.current()) return;
    const { preview } = step;
    setStep({ ...step, name: 'sending' });
    const mark = (busy: boolean) => {
      inFlight.current = busy;
    };
    const outcome = await whileBusy(mark, () => sendDeletion(request, preview));
    const caller = latest.current;
    if (!caller?.current()) return;
    if (outcome === 'deleted') return caller.onDeleted(request.ids);
    setStep({ name: outcome === 'changed' ? 'checking' : 'asking', status: outcome });
    if (outcome !== 'notWritten') caller.onScopeChanged?.(outcome === 'unknownResult');
  }

  return {
    request,
    preview: step.preview,
    status: step.status,
    checking,
    sending: step.name === 'sending',
    isInFlight: () => inFlight.current,
    checkAgain: () => setStep({ name: 'checking' }),
    confirm,
  };
}
