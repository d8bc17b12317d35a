/*
 * Asks for a new task's details and creates it. On submit a chosen folder is checked first, then
 * the trimmed input goes to `make`, then the board is read again, and only then does the dialog
 * close with the new id. A fault at any of the first two steps is shown in the dialog, which stays
 * open with all that was entered.
 */
import { useState } from 'react';
import { folderFault, RemoteFolderPicker } from '../chat/index.ts';
import { readConnectionConfig } from '../connection/index.ts';
import { useI18n } from '../i18n/index.ts';
import { Button, Check, Field, FormDialog, Input, InputGroup, Select, TextArea } from '../ui/index.ts';
import { AssigneeField } from './assignee-field.tsx';
import type { BoardState } from './board-state.ts';
import { makingOnce } from './making-once.ts';
import { PRIORITIES } from './moves.ts';

export function NewTaskDialog({ board, onClose }: { board: BoardState; onClose(created?: string): void }) {
  const { t } = useI18n();
  // `dir` is only a choice within this form; what is sent for it is `dir:` followed by the folder.
  const [form, setForm] = useState({
    title: '',
    body: '',
    assignee: board.profile,
    priority: 0,
    workspace: 'scratch',
    triage: false,
  });
  // Kept outside `form`, so it survives switching to another workspace and back, and isn't spread
  // into the input as a field of its own.
  const [folder, setFolder] = useState('');
  const [picking, setPicking] = useState(false);
  const [error, setError] = useState('');
  // One instance for as long as the dialog is open. Made anew on each render, it would forget an
  // attempt whose answer was lost, and a second submit could create the task twice.
  const [make] = useState(() => makingOnce(board));
  // Merges into the form of the current render, so call it once per event with all changes
  // together. The error goes because it spoke of the earlier values.
  function change(changes: Partial<typeof form>): void {
    setForm({ ...form, ...changes });
    setError('');
  }
  function changeFolder(path: string): void {
    setFolder(path);
    setError('');
  }
  async function browse(): Promise<void> {
    try {
      const { mode } = await readConnectionConfig();
      // The system's dialog shows the folders of this computer, which are of no use to an engine
      // that runs elsewhere.
      if (mode !== 'local') return setPicking(true);
      const chosen = await window.ostrelAPI.selectFolder();
      // Nothing chosen leaves the folder as it was.
      if (chosen) changeFolder(chosen);
    } catch {
      setError(t('kanban.errPickFolder'));
    }
  }

  async function create() {
    if (form.workspace === 'dir') {
      // A blank folder is refused without asking the machine. Otherwise `folderFault` yields the
      // key of a message, or nothing if the folder will do.
      const fault = folder.trim() ? await folderFault(folder.trim()) : 'kanban.errPickFolder';
      if (fault) return setError(t(fault));
    }
    const workspace = form.workspace === 'dir' ? `dir:${folder.trim()}` : form.workspace;
    // `workspace` has to come after the spread to replace the bare choice: with ` /srv ` as the
    // folder, `dir` becomes `dir:/srv`.
    const input = { ...form, title: form.title.trim(), body: form.body.trim(), workspace };
    const result = await make(input);
    // The form is left untouched, so submitting again sends the same input, by which `make`
    // recognises a repeated attempt.
    if (!result.success) return setError(result.error || t('kanban.errCreateTask'));
    board.follow(result.data?.id);
    await board.loadAll(); // Takes seconds, in which the board would still look empty.
    // Comes after the reload because the page looks for the card of this id as soon as it gets it.
    onClose(result.data?.id);
  }

  return (
    <FormDialog
      open
      title={t('kanban.createTitle')}
      submitLabel={t('kanban.create')}
      submitDisabled={!form.title.trim()}
      unsaved={(form.title + form.body).trim() !== ''}
      error={error}
      onSubmit={create}
      onClose={() => onClose()}
    >
      <Field label={t('kanban.fieldTitle')}>
        <Input
          value={form.title}
          placeholder={t('kanban.titlePlaceholder')}
          onChange={(event) => change({ title: event.target.value })}
        />
      </Field>
      <Field label={t('kanban.fieldBody')}>
        <TextArea
          rows={3}
          value={form.body}
          placeholder={t('kanban.bodyPlaceholder')}
          onChange={(event) => change({ body: event.target.value })}
        />
      </Field>
      <div className="two">
        <AssigneeField value={form.assignee} onChange={(assignee) => change({ assignee })} />
        <Field label={t('kanban.fieldPriority')}>
          <Select value={form.priority} onChange={(value) => change({ priority: Number(value) })}>
            {PRIORITIES.map(([value, label]) => (
              <option key={value} value={value}>
                {t(label)}
              </option>
            ))}
          </Select>
        </Field>
      </div>
      <Field label={t('kanban.fieldWorkspace')}>
        <Select value={form.workspace} onChange={(workspace) => change({ workspace })}>
          <option value="scratch">{t('kanban.workspaceScratch')}</option>
          <option value="worktree">{t('kanban.workspaceWorktree')}</option>
          <option value="dir">{t('kanban.workspaceChoose')}</option>
        </Select>
      </Field>
      {form.workspace === 'dir' && (
        <InputGroup
          className="code"
          aria-label={t('common.home')}
          value={folder}
          placeholder={t('kanban.workspaceNoFolder')}
          onChange={(event) => changeFolder(event.target.value)}
          end={
            <Button size="small" kind="quiet" onClick={browse}>
              {t('kanban.browse')}
            </Button>
          }
        />
      )}
      <label className="tick" htmlFor="task-triage">
        <Check id="task-triage" checked={form.triage} onChange={(triage) => change({ triage })} />
        {t('kanban.triageCheckbox')}
      </label>
      {picking && (
        <RemoteFolderPicker
          initialPath={folder.trim() || null}
          onCancel={() => setPicking(false)}
          onSelect={(path) => {
            setPicking(false);
            changeFolder(path);
          }}
        />
      )}
    </FormDialog>
  );
}
