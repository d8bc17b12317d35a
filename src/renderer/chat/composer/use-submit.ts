import { useLayoutEffect, useRef } from 'react';
import type { SecretRequest } from '../../../shared/chat/secret-request.ts';
import { useI18n } from '../../i18n/index.ts';
import { toast, useConfirm } from '../../ui/index.ts';
import type { VoiceSlots } from '../../voice/index.ts';
import { withoutSent } from '../../without-sent.ts';
import { commitDraft, type DraftBinding, type DraftSnapshot } from '../drafts/index.ts';
import type { ChatReadinessResult } from '../readiness/index.ts';
import type { ChatAttachment } from '../rows/index.ts';

type Send<Result = void> = (text: string, attachments: readonly ChatAttachment[]) => Result;

export interface SubmitProps {
  draftBinding: DraftBinding;
  /** A turn is running: it can be stopped, and what is sent goes into it. */
  isLoading: boolean;
  readiness: ChatReadinessResult;
  /** A last word of the page's on whether this may go out now. */
  canSubmit: (text: string, quickAsk?: boolean) => boolean;
  /** What it doesn't take, it gives back by `putBack`. */
  onSubmit: Send;
  /** Stops the running turn for a message with pictures; true when the engine took it. */
  onImageInterjection?: Send<Promise<boolean>>;
  /** A side question, which stays out of the conversation's context. */
  onQuickAsk?: Send;
  /** Empties the draft itself, once the conversation is really cleared. */
  onClearConversation?: () => void;
  voice?: VoiceSlots;
  /** The agent waits for a password or key, which is entered elsewhere. */
  secretAsked?: SecretRequest['kind'];
  /** A text that is carried out and not sent. */
  isCommand?: (text: string) => boolean;
}

const CLEAR = /^\/clear(?:\s|$)/i;

/** What goes out: the text as it stood when the user sent it, and the files that belong to it. */
type Leaving = Pick<DraftSnapshot, 'text' | 'attachments'>;

/** The ways in which a draft leaves. Each waits for speech and for `clearance`, and then goes by the page as it is. */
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
  const [confirm, question] = useConfirm();
  const interjecting = useRef(false);
  /** Texts that wait for their files. */
  const waiting = useRef(new Set<{ text: string }>());

  /** Goes on in the same field only. */
  function when(allowed: Promise<boolean>, act: () => void): void {
    const { draftBinding } = latest.current;
    void allowed.then((yes) => yes && latest.current.draftBinding === draftBinding && act());
  }

  /** Whoever sends while dictating sends the spoken words too. */
  function afterSpeech(act: () => void): void {
    const spoken = latest.current.voice?.endDictation();
    if (spoken) when(spoken, act);
    else act();
  }

  function afterFiles(act: (leaving: Leaving) => void): void {
    const { draftBinding } = latest.current;
    const sent = { text: draftBinding.read()?.text ?? '' };
    const isClear = clearance();
    const go = () => act({ text: sent.text, attachments: draftBinding.read()?.attachments ?? [] });
    if (isClear === true) go();
    if (typeof isClear === 'boolean') return;
    waiting.current.add(sent);
    void isClear.then(() => waiting.current.delete(sent));
    when(isClear, go);
  }

  /**
   * Questions are answered in this field, so a key is easily typed here too. Sent, it would stay readable; and what was
   * kept back once is still there when the request is over.
   */
  function unlessSecret(leaving: Leaving, act: () => void): void {
    const { secretAsked, isCommand, draftBinding } = latest.current;
    const text = leaving.text.trim();
    const isDoubtful = secretAsked || draftBinding.read()?.withheld;
    if (!isDoubtful || text === '' || isCommand?.(text)) {
      act();
      return;
    }
    draftBinding.withhold();
    const question = {
      title: t('chat.secret.asMessage.title'),
      text: t(`chat.secret.asMessage.${secretAsked ? 'text' : 'afterwards'}`),
      confirmLabel: t('chat.secret.asMessage.send'),
    };
    when(confirm(question), act);
  }

  function mayGo(text: string, quickAsk = false): boolean {
    if (interjecting.current) toast(t('reading.imageInterjectionPending'), { id: 'image-interjection' });
    return !interjecting.current && latest.current.readiness.ok && latest.current.canSubmit(text, quickAsk);
  }

  /** Only what was sent leaves the field, and what was sent once more behind it while it waited. */
  function clearAfterSend({ text, attachments }: Leaving, draftBinding = latest.current.draftBinding): void {
    const files = new Set(attachments.map(({ id }) => id));
    commitDraft(draftBinding, (now) => ({
      text: withoutSent(now.text, text),
      attachments: now.attachments.filter(({ id }) => !files.has(id)),
    }));
    for (const later of waiting.current) later.text = withoutSent(later.text, text);
    onSent(text.trim());
  }

  function submit(leaving: Leaving): void {
    const { draftBinding, isLoading, onSubmit, onImageInterjection, onClearConversation } = latest.current;
    const { attachments } = leaving;
    const text = leaving.text.trim();
    if ((text === '' && attachments.length === 0) || !mayGo(text)) return;
    if (onClearConversation && CLEAR.test(text)) {
      onClearConversation();
    } else if (isLoading && onImageInterjection && attachments.some((one) => one.kind === 'image')) {
      interjecting.current = true;
      void onImageInterjection(text, attachments)
        .catch(() => false) // The page has told of it, and the draft stays.
        .then((taken) => {
          interjecting.current = false;
          if (taken) clearAfterSend(leaving, draftBinding);
        });
    } else {
      clearAfterSend(leaving);
      onSubmit(text, attachments);
    }
  }

  function quickAsk(leaving: Leaving): void {
    const text = leaving.text.trim();
    if (!text || !mayGo(text, true)) return;
    clearAfterSend(leaving);
    latest.current.onQuickAsk?.(text, leaving.attachments);
  }

  /** A command chosen from the menu goes alone: the attachments stay. */
  function runCommand(name: string): void {
    const { draftBinding, onSubmit, onClearConversation } = latest.current;
    if (!mayGo(name)) return;
    if (onClearConversation && CLEAR.test(name)) onClearConversation();
    else if (commitDraft(draftBinding, { text: '' })) onSubmit(name, []);
  }

  const send = (act: (leaving: Leaving) => void) =>
    afterSpeech(() => afterFiles((leaving) => unlessSecret(leaving, () => act(leaving))));
  return { submit: () => send(submit), quickAsk: () => send(quickAsk), runCommand, question };
}
