/*
 * Follows the draft of the request's chat and tries to put a text into it, keeping the outcome of
 * the last attempt. `fill` tries without leave to replace; a refusal becomes a `conflict`, which
 * the user settles with `replace` or `keep`. Each render compares that conflict with the live
 * draft, so a change made meanwhile turns it into 'changed' and blocks `replace`.
 */
import { useState, useSyncExternalStore } from 'react';
import type { DraftBinding } from '../drafts/index.ts';
import type { Conflict, WorkScenarioRequest, WorkScenarioTarget } from './types.ts';

type Preparation = { kind: 'idle' | 'target-unavailable' } | ({ kind: 'conflict' } & Conflict);

const IDLE: Preparation = { kind: 'idle' };
/**
 * One function for all renders, as a new one each time would make React subscribe again.
 */
const followNothing = () => () => {};

/** Puts a text into the request's draft. What the user wrote is replaced only in the very state that they were shown. */
export function useFill(request: WorkScenarioRequest | null, onPrepared: (binding: DraftBinding) => void) {
  const binding = request?.binding;
  // React compares snapshots by identity, so `read` must return the same value until the draft
  // changes.
  const draft = useSyncExternalStore(binding?.subscribe ?? followNothing, () => binding?.read());
  const [last, setLast] = useState({ serial: request?.serial, preparation: IDLE });
  // An outcome counts only for the opening it was stored under; a new serial starts idle without
  // any reset.
  const preparation = last.serial === request?.serial ? last.preparation : IDLE;
  const set = (next: Preparation) => setLast({ serial: request?.serial, preparation: next });

  function attempt(text: string, revision: number, replace: boolean): void {
    const status = binding?.prepare(text, revision, replace).status;
    if (!binding || status === 'target-invalid') set({ kind: 'target-unavailable' });
    else if (status === 'conflict' || status === 'stale') {
      // Stores the revision the attempt was made with, which `replace` later hands back.
      set({
        kind: 'conflict',
        target: binding.target,
        revision,
        currentText: binding.read()?.text ?? '',
        incomingText: text,
        status: status === 'stale' ? 'changed' : 'current',
      });
    } else {
      // Clears the outcome before telling the owner, so no old conflict is left for the same
      // request.
      set(IDLE);
      onPrepared(binding);
    }
  }

  const target: WorkScenarioTarget | null = request && {
    ...request,
    available: draft !== undefined && preparation.kind !== 'target-unavailable',
  };
  let conflict: Conflict | null = null;
  if (preparation.kind === 'conflict') {
    // A conflict at revision 4 counts as moved once the draft is at 5. A draft that can't be read
    // has no revision, which differs as well, so its target isn't looked at.
    const moved = draft?.revision !== preparation.revision || draft.target !== preparation.target;
    const currentText = draft?.text ?? preparation.currentText;
    conflict = { ...preparation, currentText, status: moved ? 'changed' : preparation.status };
  }

  return {
    target,
    conflict,
    // Without a readable draft the attempt goes out with -1, and `prepare` decides on it.
    fill: (text: string) => attempt(text, draft?.revision ?? -1, false),
    replace(): void {
      // Passes the revision from the conflict, not the newest one, so consent covers only the text
      // that was shown.
      if (conflict?.status === 'current') attempt(conflict.incomingText, conflict.revision, true);
    },
    keep: () => set(IDLE),
  };
}
