import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import type { DraftPatch, DraftSnapshot } from './ownership.ts';
import type { DraftBinding } from './runtime.ts';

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

export interface Returned {
  readonly text: string;
  readonly attachments: readonly ChatAttachment[];
}

const GAP = '\n\n';

const inFront = (messages: readonly Returned[]) => (draft: DraftSnapshot) => ({
  text: [...messages.map(({ text }) => text), draft.text].filter(Boolean).join(GAP),
  attachments: [...messages.flatMap(({ attachments }) => attachments), ...draft.attachments],
});

/** Puts messages that come back in front of whatever was typed since. */
export const putInFront = (binding: DraftBinding, messages: readonly Returned[]): boolean =>
  commitDraft(binding, inFront(messages));

/** The same where another engine is connected by now: the field that is shown belongs to that one. */
export const putInFrontOfLeft = (binding: DraftBinding, messages: readonly Returned[]): boolean =>
  binding.updateLeft(inFront(messages));

/** Takes them out again, with their files. */
export function takeOut(binding: DraftBinding, messages: readonly Returned[]): boolean {
  return commitDraft(binding, (draft) => withoutReturned(draft, messages));
}

/** What a draft holds besides the messages that came back into it. One whose words were changed since stays. */
export function withoutReturned({ text, attachments }: Returned, messages: readonly Returned[]): Returned {
  let left = GAP + text + GAP;
  for (const message of messages) if (message.text) left = left.replace(GAP + message.text + GAP, () => GAP);
  const files = new Set(messages.flatMap((message) => message.attachments.map(({ id }) => id)));
  return { text: left.slice(GAP.length, -GAP.length), attachments: attachments.filter(({ id }) => !files.has(id)) };
}
