import { useSyncExternalStore } from 'react';
import type { DraftBinding, DraftPatch, DraftSnapshot } from '../drafts/index.ts';

/** Writes over what was just read. False when the draft is gone: its tab was closed, or the connection changed. */
export function commitDraft(
  binding: DraftBinding,
  patch: DraftPatch | ((draft: DraftSnapshot) => DraftPatch),
): boolean {
  const draft = binding.read();
  if (!draft) return false;
  const { status } = binding.update(typeof patch === 'function' ? patch(draft) : patch, draft.revision);
  return status === 'updated' || status === 'unchanged';
}

/** A tab's draft, as it stands. */
export function useBoundDraft(binding: DraftBinding) {
  const snapshot = useSyncExternalStore(binding.subscribe, binding.read);
  return { text: snapshot?.text ?? '', attachments: snapshot?.attachments ?? [] };
}
