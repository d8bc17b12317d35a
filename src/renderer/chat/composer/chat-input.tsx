import {
  type ClipboardEvent,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type Ref,
  type RefObject,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useI18n } from '../../i18n/index.ts';
import { ChangeGuard, Icon, IconButton, Spinner } from '../../ui/index.ts';
import { AttachmentChip, filesFromClipboard, LONGEST_TYPED_TEXT, PastedText } from '../attachments/index.ts';
import { commitDraft, putInFront } from '../drafts/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import { ContextGauge, type ContextUsage } from './context-gauge.tsx';
import type { ComposerHandle } from './handle.ts';
import { createInputHistory } from './input-history.ts';
import { InputToolbar } from './input-toolbar.tsx';
import { ReadinessLine, type ReadinessLineProps } from './readiness-line.tsx';
import { useBoundDraft } from './use-bound-draft.ts';
import { useFileIntake, withoutRenderings } from './use-file-intake.ts';
import { type SubmitProps, useSubmit } from './use-submit.ts';
import './composer.css';

/** What a menu of commands above the text field works with. */
export interface CommandMenuPlace {
  text: string;
  field: RefObject<HTMLTextAreaElement | null>;
  /** For the menu to fill: it is asked first about each key, and answers true for one that it takes. */
  keys: RefObject<((event: KeyboardEvent) => boolean) | null>;
  /** Puts a text into the field, to be continued. */
  insert(text: string): void;
  /** Sends a command alone; the attachments stay. */
  run(name: string): void;
}

export interface ChatInputProps extends SubmitProps, Pick<ReadinessLineProps, 'onSwitchToSuggestedModel'> {
  ref?: Ref<ComposerHandle>;
  activity?: ChatRunActivity;
  /** The engine runs on another machine. */
  remoteMode?: boolean;
  onAbort: () => void;
  /** What was asked in this conversation so far, oldest first. Taken once. */
  sentBefore?: () => readonly string[];
  commandMenu?: (place: CommandMenuPlace) => ReactNode;
  contextUsage?: ContextUsage | null;
  modelPicker?: ReactNode;
  /** Further controls, which fold away where room is short. */
  toolbarExtras?: ReactNode;
}

/** The text field under a chat, with its files and its controls. It never talks to the engine itself. */
export const ChatInput = memo(function ChatInput(props: ChatInputProps) {
  const { ref, draftBinding, isLoading, readiness, contextUsage, secretAsked } = props;
  const { t } = useI18n();
  const { text, attachments } = useBoundDraft(draftBinding);
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const menuKeys: CommandMenuPlace['keys'] = useRef(null);
  const noteId = useId();
  const [history] = useState(() => createInputHistory(props.sentBefore ?? (() => [])));
  const intake = useFileIntake(draftBinding, props.remoteMode ?? false, props.activity);
  const { submit, quickAsk, runCommand, question } = useSubmit(props, intake.clearance, (sent) => {
    history.push(sent);
    intake.clearError();
  });

  // A text that nobody typed here is continued at its end, which the browser doesn't show by itself.
  const known = useRef('');
  useLayoutEffect(() => {
    if (!field.current || text === known.current) return;
    known.current = text;
    field.current.setSelectionRange(text.length, text.length);
    field.current.scrollTop = field.current.scrollHeight;
  }, [text]);

  const focus = () => field.current?.focus();
  const setText = (next: string) => commitDraft(draftBinding, { text: next });
  /** For a button that goes, or is of no more use, once it was pressed. */
  const thenType = (act: () => void) => () => {
    act();
    focus();
  };
  function addFiles(files: Iterable<File>) {
    focus();
    return intake.ingestFiles([...files]);
  }

  useImperativeHandle(ref, () => ({
    focus,
    addFiles,
    clear: () => void commitDraft(draftBinding, { text: '', attachments: [] }),
    putBack: (text, files = []) => void putInFront(draftBinding, [{ text, attachments: files }]),
    appendText(more) {
      commitDraft(draftBinding, (draft) => ({ text: draft.text.trim() ? `${draft.text.trimEnd()}\n\n${more}` : more }));
      focus();
    },
  }));

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    // While an input method composes, the keys are its own. 229 is how some of them announce it.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    if (menuKeys.current?.(event) || (!event.shiftKey && takeKey(event))) event.preventDefault();
  }

  function takeKey({
    key,
    currentTarget: { selectionStart, selectionEnd },
  }: KeyboardEvent<HTMLTextAreaElement>): boolean {
    if (key === 'Enter') {
      submit();
      return true;
    }
    // Inside of a text of several lines the arrows move the caret.
    const isBack = key === 'ArrowUp' && !text.slice(0, selectionStart).includes('\n');
    const isForth = key === 'ArrowDown' && !text.slice(selectionEnd).includes('\n');
    const recalled = isBack || isForth ? history.recall(text, isBack ? 1 : -1) : undefined;
    return recalled !== undefined && commitDraft(draftBinding, { text: recalled, isCopy: true });
  }

  function onPaste(event: ClipboardEvent) {
    const { files, hasText } = filesFromClipboard(event);
    const pasted = hasText ? event.clipboardData.getData('text/plain') : '';
    if (pasted.length > LONGEST_TYPED_TEXT) {
      event.preventDefault();
      void intake.ingestFiles([new PastedText(pasted)]);
    }
    if (files.length === 0) return;
    if (!hasText) event.preventDefault();
    void intake.ingestFiles(hasText ? withoutRenderings(files) : files);
  }

  function remove(id: string) {
    commitDraft(draftBinding, (draft) => ({ attachments: draft.attachments.filter((one) => one.id !== id) }));
    intake.clearError();
  }
  const hasText = text.trim() !== '';
  const hasFiles = attachments.length > 0 || intake.isReading;
  return (
    <div className="composer">
      {props.commandMenu?.({
        text,
        field,
        keys: menuKeys,
        run: runCommand,
        insert: (next) => setText(next) && focus(),
      })}
      <ReadinessLine id={noteId} readiness={readiness} onSwitchToSuggestedModel={props.onSwitchToSuggestedModel} />
      {intake.error && (
        <p className="readiness note" role="alert">
          <Icon name="alert" />
          {intake.error}
        </p>
      )}
      {props.voice?.notice}
      <div className="box">
        {props.voice?.bar}
        {hasFiles && (
          <div className="files">
            {/* The next one comes to the place of one that was removed. */}
            <ChangeGuard of={attachments.length} settlingMs={250}>
              {attachments.map((file) => (
                <AttachmentChip key={file.id} attachment={file} onRemove={thenType(() => remove(file.id))} />
              ))}
            </ChangeGuard>
            {intake.isReading && (
              <span className="chip">
                <Spinner label={t('common.loading')} />
              </span>
            )}
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          autoComplete="off" // Else the browser stores what is typed, be it a password.
          value={text}
          aria-label={t('chat.message')}
          aria-describedby={readiness.ok ? undefined : noteId}
          placeholder={t(secretAsked ? `chat.secret.${secretAsked}.notHere` : 'chat.typeMessage')}
          onChange={(event) => {
            known.current = event.target.value;
            commitDraft(draftBinding, { text: event.target.value, mayBeSecret: secretAsked !== undefined });
          }}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
        />
        <InputToolbar
          attachment={<IconButton icon="clip" label={t('chat.attach')} onClick={() => chooser.current?.click()} />}
          model={props.modelPicker}
          secondary={props.toolbarExtras}
          actions={
            <>
              {contextUsage && <ContextGauge {...contextUsage} />}
              {/* When "Stop" goes, they move to its place. */}
              <ChangeGuard of={isLoading}>{props.voice?.buttons}</ChangeGuard>
              {props.onQuickAsk && isLoading && hasText && (
                <IconButton
                  icon="question"
                  label={t('chat.quickAskTitle')}
                  disabled={!readiness.ok}
                  onClick={thenType(quickAsk)}
                />
              )}
              {isLoading && <IconButton icon="stop" label={t('chat.stop')} className="stop" onClick={props.onAbort} />}
              <IconButton
                icon="send"
                kind="primary"
                label={t('chat.send')}
                disabled={!(hasText || hasFiles || props.voice?.dictating) || !readiness.ok}
                onClick={thenType(submit)}
              />
            </>
          }
        />
      </div>
      <div className="hint">
        <span className="cut">{t('chat.inputHint')}</span>
        {props.commandMenu && <span>{t('chat.commandsHint')}</span>}
      </div>
      {question}
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          void addFiles(target.files ?? []);
          target.value = ''; // So that the same file can be chosen again.
        }}
      />
    </div>
  );
});
