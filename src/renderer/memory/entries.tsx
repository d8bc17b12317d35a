/*
 * Lists the entries of an agent's memory and lets the user add, change and delete them. The text
 * being typed lives in `unsaved`, kept under `place`; its `read` is the entry's text when editing
 * began, and is missing for a new entry. Each write goes through `save`, which is given
 * `onRefresh`, so the rows themselves come only from `entries`. `unsaved` and `busy` together
 * decide which buttons may be used.
 */
import { type KeyboardEvent, useRef } from 'react';
import type { MemoryEntry } from '../../shared/engine/memory.ts';
import { useI18n } from '../i18n/index.ts';
import {
  Banner,
  Button,
  Empty,
  Form,
  IconButton,
  SubmitButton,
  TextArea,
  useConfirm,
  useLostFocus,
  useUnsaved,
} from '../ui/index.ts';
import { useSaving } from './use-saving.ts';

interface MemoryEntriesProps {
  entries: MemoryEntry[];
  profile: string;
  place: string;
  onRefresh(): Promise<void>;
}

/** One entry is edited at a time, where it stands. It is known by its text, since the agent may renumber them. */
export function MemoryEntries({ entries, profile, place, onRefresh }: MemoryEntriesProps) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [unsaved, setUnsaved] = useUnsaved(place, 'entry');
  const { busy, error, conflict, save } = useSaving(onRefresh);
  const [confirm, question] = useConfirm();
  // Without an editor, or for a new entry, `read` is undefined and matches nothing. Of two entries
  // with equal text the first is found.
  const edited = entries.find(({ content }) => content === unsaved?.read);
  // The entry being edited is no longer in the list. Not judged during a save, which itself
  // replaces the text that was read.
  const orphaned = unsaved?.read !== undefined && !edited && !busy;
  const occupied = !!unsaved || !!busy;

  const add = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  /** The row that was last edited or deleted; none after adding. */
  const touched = useRef(-1);
  // Rows are found by position: after deleting the second of three, the former third stands there
  // and gets the focus. With -1, or when the last row is gone, there is no such child and the add
  // button takes it.
  useLostFocus(() => list.current?.children[touched.current]?.querySelector('button') ?? add.current, occupied);

  function edit(entry?: MemoryEntry) {
    touched.current = entry ? entries.indexOf(entry) : -1;
    setUnsaved(entry ? { text: entry.content, read: entry.content } : { text: '' });
  }

  /** Escape throws away nothing that was typed. */
  function leaveUnchanged({ key, nativeEvent }: KeyboardEvent) {
    // With 'Two' read, 'Two!' stays open, and closes once the mark is deleted again. While an
    // input method is composing, Escape belongs to it.
    if (key === 'Escape' && !nativeEvent.isComposing && unsaved?.text === (unsaved?.read ?? '')) setUnsaved();
  }

  // An orphaned text has no `edited` and is therefore added as a new entry. An update sends the
  // text as read along with the index, which alone may mean another entry by now. What was typed
  // is dropped only after success.
  async function handleSave(text: string) {
    const done = edited
      ? await save(
          'entry',
          () => api.updateMemoryEntry(edited.index, text, profile, edited.content),
          'memory.updateFailed',
        )
      : await save('entry', () => api.addMemoryEntry(text, profile), 'memory.addFailed');
    if (done) setUnsaved();
  }

  async function remove(entry: MemoryEntry) {
    const { index, content } = entry;
    touched.current = entries.indexOf(entry);
    const sure = await confirm({
      title: t('memory.deleteConfirm'),
      text: content,
      confirmLabel: t('common.delete'),
      danger: true,
    });
    // Index and text are those of the row that was clicked, even if the list changed while the
    // question stood.
    if (sure) await save('removal', () => api.removeMemoryEntry(index, profile, content), 'memory.updateFailed');
  }

  // One element for two places: in its entry's row, or on top for a new or orphaned text. Both are
  // in the same array under the same key, so React moves the editor and keeps its caret when the
  // entry vanishes. During a save it is read-only rather than disabled, so that it can keep the
  // focus.
  const editor = unsaved && (
    <Form key="editor" className="edit" onSubmit={() => handleSave(unsaved.text)}>
      <TextArea
        autoFocus
        dir="auto"
        rows={3}
        readOnly={!!busy}
        aria-label={t(edited ? 'memory.edit' : 'memory.addMemory')}
        placeholder={t('memory.entriesPlaceholder')}
        value={unsaved.text}
        onKeyDown={leaveUnchanged}
        onChange={(event) => setUnsaved({ ...unsaved, text: event.target.value })}
      />
      <div className="ends">
        <span className="fill note faint">{t('memory.chars', { count: unsaved.text.length })}</span>
        <Button size="small" disabled={!!busy} onClick={() => setUnsaved()}>
          {t('memory.cancel')}
        </Button>
        <SubmitButton size="small" disabled={unsaved.text.trim() === ''}>
          {t('memory.save')}
        </SubmitButton>
      </div>
    </Form>
  );

  // A conflict that also orphaned the text is told by the warning alone. The empty state gives way
  // as soon as something is being typed, since the editor is drawn within the list.
  return (
    <div className="stack">
      {orphaned && <Banner tone="warn">{t('memory.entryChanged')}</Banner>}
      {error && !(conflict && orphaned) && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      <div className="ends">
        <span className="fill soft">{t('memory.entries', { count: entries.length })}</span>
        <Button ref={add} icon="plus" disabled={occupied} onClick={() => edit()}>
          {t('memory.addMemory')}
        </Button>
      </div>
      {entries.length === 0 && !unsaved ? (
        <Empty icon="data" title={t('memory.noMemoriesYet')}>
          {t('memory.addManuallyHint')}
        </Empty>
      ) : (
        <div className="list" ref={list}>
          {[
            !edited && editor,
            ...entries.map((entry) =>
              entry === edited ? (
                editor
              ) : (
                <div key={entry.index} className="row still">
                  <span className="fill as-written" dir="auto">
                    {entry.content}
                  </span>
                  <IconButton
                    className="on-hover"
                    icon="edit"
                    label={t('memory.edit')}
                    disabled={occupied}
                    onClick={() => edit(entry)}
                  />
                  <IconButton
                    className="on-hover"
                    icon="trash"
                    label={t('common.delete')}
                    disabled={!!busy}
                    onClick={() => remove(entry)}
                  />
                </div>
              ),
            ),
          ]}
        </div>
      )}
      {question}
    </div>
  );
}
