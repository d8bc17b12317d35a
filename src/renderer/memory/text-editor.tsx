/*
 * Edits one whole text that may change elsewhere while somebody types. What was typed is kept by
 * `useUnsaved` as a layer over `content`, together with the text it began from. When a refresh
 * brings a `content` that differs from that beginning, a warning shows the newer text and the save
 * button offers to replace it. Saving runs through `useSaving`, which refreshes before it reports,
 * and `settle` then ends the unsaved state.
 */
import { type ReactNode, useRef } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Banner, Button, Disclosure, Field, TextArea, useLostFocus, useUnsaved } from '../ui/index.ts';
import { useSaving } from './use-saving.ts';

interface TextEditorProps {
  place: string;
  what: string;
  /** As the file has it. */
  content: string;
  label: string;
  placeholder: string;
  rows: number;
  saveLabel: string;
  /** Below the text, from its length. */
  note(length: number): ReactNode;
  actions?: ReactNode;
  /**
   * `read` is the text that the user was last shown as the stored one. False or a rejection means
   * that nothing was written.
   */
  write(text: string, read: string): Promise<boolean>;
  onRefresh(): Promise<void>;
}

/** A whole file that the agent edits too. Its newer text is replaced only by somebody who was shown it. */
export function TextEditor({ place, what, content, write, onRefresh, ...shown }: TextEditorProps) {
  const { t } = useI18n();
  const [unsaved, setUnsaved, settle] = useUnsaved(place, what);
  const { busy, saved, error, conflict, save } = useSaving(onRefresh);
  // An emptied field has '' as its unsaved text and stays empty; only a missing entry falls back
  // to `content`.
  const text = unsaved?.text ?? content;
  // `read` keeps its value from the first keystroke. During a save the refresh may already bring
  // the user's own text: typed B over A, `content` becomes B while `read` is still A. Without
  // `!busy` that would look like somebody else's change.
  const overtaken = unsaved && unsaved.read !== content && !busy;
  const field = useRef<HTMLTextAreaElement>(null);
  // Save and Discard disappear once nothing is unsaved, and one of them may just have had the
  // focus.
  useLostFocus(() => field.current, !!unsaved);

  async function handleSave() {
    // `content` is passed, not `unsaved.read`: a newer text has been offered by the warning by
    // then, so pressing again may replace it. `settle` gets the text that was sent, which may be
    // older than what the field holds now.
    if (await save(what, () => write(text, content))) settle(text);
  }

  return (
    <div className="stack">
      {overtaken && (
        <Banner tone="warn" reveal={conflict}>
          {t('memory.changedMeanwhile')}
          <Disclosure summary={t('memory.showNewer')}>
            <p className="as-written" dir="auto">
              {content}
            </p>
          </Disclosure>
        </Banner>
      )}
      {error && !(conflict && overtaken) && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      <Field label={shown.label}>
        <TextArea
          ref={field}
          dir="auto"
          rows={shown.rows}
          placeholder={shown.placeholder}
          value={text}
          onChange={(event) => setUnsaved({ text: event.target.value, read: unsaved?.read ?? content })}
        />
      </Field>
      <div className="ends">
        <span className="fill note soft">{shown.note(text.length)}</span>
        <span className="note ok" role="status">
          {saved && t('common.saved')}
        </span>
        {shown.actions}
        {unsaved && (
          <>
            <Button disabled={!!busy} onClick={() => setUnsaved()}>
              {t('memory.discard')}
            </Button>
            <Button kind="primary" busy={!!busy} onClick={handleSave}>
              {overtaken ? t('memory.replaceNewer') : shown.saveLabel}
            </Button>
          </>
        )}
      </div>
    </div>
  );
}
