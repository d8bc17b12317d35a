import { joinSpoken } from '../hands-free/phrases.ts';
import type { SpokenDraft } from '../host.ts';

/**
 * Notes the draft as it stands, and answers what writes a dictated text behind it. That refuses once anybody has changed
 * its text: what was typed is never overwritten.
 */
export function captureDraft(binding: SpokenDraft): (result: string) => boolean {
  const captured = binding.read();
  return (result) => {
    const draft = binding.read();
    if (!captured || draft?.textRevision !== captured.textRevision) return false;
    const text = captured.text.trim() && captured.text.trimEnd();
    return binding.update({ text: joinSpoken(text, result) }, draft.revision).status === 'updated';
  };
}
