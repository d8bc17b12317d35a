import { useMemo, useSyncExternalStore } from 'react';
import type { DraftBinding, DraftPatch } from '../drafts/index.ts';

/** A tab's draft: drawn as it stands, and written only over what was just read. */
export function useBoundDraft(binding: DraftBinding) {
  const snapshot = useSyncExternalStore(binding.subscribe, binding.read);
  const commit = useMemo(
    () =>
      /** False when the draft is gone: its tab was closed, or the connection changed. */
      (patch: DraftPatch): boolean => {
        const draft = binding.read();
        if (!draft) return false;
        const { status } = binding.update(patch, draft.revision);
        return status === 'updated' || status === 'unchanged';
      },
    [binding],
  );
  return { text: snapshot?.text ?? '', attachments: snapshot?.attachments ?? [], commit };
}
