import { type KeyboardEvent, memo, type ReactNode, type Ref, useId, useImperativeHandle, useRef } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Icon, IconButton } from '../../ui/index.ts';
import type { DraftBinding } from '../drafts/index.ts';
import type { ChatReadinessResult } from '../readiness/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import type { ComposerHandle } from './handle.ts';
import { readinessText } from './readiness-text.ts';
import { useBoundDraft } from './use-bound-draft.ts';
import './composer.css';

export interface ChatInputProps {
  ref?: Ref<ComposerHandle>;
  draftBinding: DraftBinding;
  /** A turn is running: it can be stopped, and what is sent goes into it. */
  isLoading: boolean;
  readiness: ChatReadinessResult;
  /** A last word of the page's on whether anything may go out now. */
  canSubmit: () => boolean;
  onSubmit: (text: string, attachments: readonly ChatAttachment[]) => void;
  onAbort: () => void;
  modelPicker?: ReactNode;
  toolbarExtras?: ReactNode;
  /** How much the conversation has used. */
  usage?: string;
}

export const ChatInput = memo(function ChatInput(props: ChatInputProps) {
  const { ref, draftBinding, isLoading, readiness, canSubmit, onSubmit, onAbort, modelPicker, toolbarExtras, usage } =
    props;
  const { t } = useI18n();
  const { text, attachments, commit } = useBoundDraft(draftBinding);
  const field = useRef<HTMLTextAreaElement>(null);
  const noteId = useId();
  const isEmpty = text.trim() === '' && attachments.length === 0;

  useImperativeHandle(
    ref,
    () => ({
      focus: () => field.current?.focus(),
      clear: () => void commit({ text: '', attachments: [] }),
      restoreDraftIfEmpty(unsent, files) {
        const draft = draftBinding.read();
        if (draft?.text === '' && draft.attachments.length === 0) commit({ text: unsent, attachments: files });
      },
    }),
    [commit, draftBinding],
  );

  function submit() {
    if (isEmpty || !readiness.ok || !canSubmit()) return;
    if (commit({ text: '', attachments: [] })) onSubmit(text.trim(), attachments);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey) return;
    // The input method's own Enter takes over what was composed. 229 is how some of them announce it.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    event.preventDefault();
    submit();
  }

  return (
    <div className="composer">
      {!readiness.ok && (
        <p className="readiness note" id={noteId} role="status">
          <Icon name="alert" />
          {readinessText(readiness, t)}
        </p>
      )}
      <div className="box">
        {attachments.length > 0 && (
          <div className="files">
            {attachments.map((file) => (
              <span key={file.id} className="chip">
                <Icon name={file.kind === 'image' ? 'image' : 'file'} />
                <span className="cut">{file.name}</span>
                <IconButton
                  icon="close"
                  label={t('chat.removeAttachment')}
                  onClick={() => commit({ attachments: attachments.filter((other) => other !== file) })}
                />
              </span>
            ))}
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          value={text}
          aria-label={t('chat.message')}
          aria-describedby={readiness.ok ? undefined : noteId}
          placeholder={t('chat.typeMessage')}
          onChange={(event) => commit({ text: event.target.value })}
          onKeyDown={onKeyDown}
        />
        <div className="tools">
          {modelPicker}
          {toolbarExtras}
          <span className="fill" />
          {isLoading && <IconButton icon="stop" label={t('chat.stop')} className="stop" onClick={onAbort} />}
          <IconButton
            icon="send"
            kind="primary"
            label={t('chat.send')}
            disabled={isEmpty || !readiness.ok}
            onClick={submit}
          />
        </div>
      </div>
      <div className="hint">
        <span>{t('chat.inputHint')}</span>
        {usage && <span>{usage}</span>}
      </div>
    </div>
  );
});
