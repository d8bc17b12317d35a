import { useLayoutEffect, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import { type DraftBinding, sameAttachments } from '../drafts/index.ts';
import type { ChatReadinessResult } from '../readiness/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import { commitDraft } from './use-bound-draft.ts';

type Send<Result = void> = (text: string, attachments: readonly ChatAttachment[]) => Result;

export interface SubmitProps {
  draftBinding: DraftBinding;
  /** A turn is running: it can be stopped, and what is sent goes into it. */
  isLoading: boolean;
  readiness: ChatReadinessResult;
  /** A last word of the page's on whether this may go out now. */
  canSubmit: (text: string, quickAsk?: boolean) => boolean;
  /** What it doesn't take, it gives back by `restoreDraftIfEmpty`. */
  onSubmit: Send;
  /** Stops the running turn for a message with pictures; true when the engine took it. */
  onImageInterjection?: Send<Promise<boolean>>;
  /** A side question, which stays out of the conversation's context. */
  onQuickAsk?: Send;
  /** Empties the draft itself, once the conversation is really cleared. */
  onClearConversation?: () => void;
}

const CLEAR = /^\/clear(?:\s|$)/i;

/** The ways in which a draft leaves. Each waits for `clearance`, and then goes by the draft and the page as they are. */
export function useSubmit(
  props: SubmitProps,
  clearance: () => boolean | Promise<boolean>,
  onSent: (text: string) => void,
) {
  const { t } = useI18n();
  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  const interjecting = useRef(false);

  function afterFiles(act: () => void): void {
    const { draftBinding } = latest.current;
    const isClear = clearance();
    if (isClear === true) act();
    else if (isClear) void isClear.then((clear) => clear && latest.current.draftBinding === draftBinding && act());
  }

  function mayGo(text: string, quickAsk = false): boolean {
    if (interjecting.current) toast(t('reading.imageInterjectionPending'), { id: 'image-interjection' });
    return !interjecting.current && latest.current.readiness.ok && latest.current.canSubmit(text, quickAsk);
  }

  function clearAfterSend(text: string): void {
    commitDraft(latest.current.draftBinding, { text: '', attachments: [] });
    onSent(text);
  }

  function submit(): void {
    const { draftBinding, isLoading, onSubmit, onImageInterjection, onClearConversation } = latest.current;
    const draft = draftBinding.read();
    const text = draft?.text.trim() ?? '';
    if (!draft || (text === '' && draft.attachments.length === 0) || !mayGo(text)) return;
    if (onClearConversation && CLEAR.test(text)) {
      onClearConversation();
    } else if (isLoading && onImageInterjection && draft.attachments.some((one) => one.kind === 'image')) {
      interjecting.current = true;
      void onImageInterjection(text, draft.attachments)
        .catch(() => false) // The page has told of it, and the draft stays.
        .then((taken) => {
          interjecting.current = false;
          const now = draftBinding.read();
          if (taken && now?.text === draft.text && sameAttachments(now.attachments, draft.attachments))
            clearAfterSend(text);
        });
    } else {
      clearAfterSend(text);
      onSubmit(text, draft.attachments);
    }
  }

  function quickAsk(): void {
    const draft = latest.current.draftBinding.read();
    const text = draft?.text.trim();
    if (!draft || !text || !mayGo(text, true)) return;
    clearAfterSend(text);
    latest.current.onQuickAsk?.(text, draft.attachments);
  }

  /** A command chosen from the menu goes alone: the attachments stay. */
  function runCommand(name: string): void {
    const { draftBinding, onSubmit, onClearConversation } = latest.current;
    if (!mayGo(name)) return;
    if (onClearConversation && CLEAR.test(name)) onClearConversation();
    else if (commitDraft(draftBinding, { text: '' })) onSubmit(name, []);
  }

  return { submit: () => afterFiles(submit), quickAsk: () => afterFiles(quickAsk), runCommand };
}
