/*
 * Rerenders a component whenever its bound draft changes; without a snapshot, text and attachments
 * are empty.
 */
import { useSyncExternalStore } from 'react';
import type { DraftBinding } from '../drafts/index.ts';

/** A tab's draft, as it stands. */
export function useBoundDraft(binding: DraftBinding) {
  const snapshot = useSyncExternalStore(binding.subscribe, binding.read);
  return { text: snapshot?.text ?? '', attachments: snapshot?.attachments ?? [] };
}
