/*
 * Offers the boards in a select, with a menu beside it for making a new board or archiving the
 * chosen one. What is drawn comes from `view`, while every change goes through `board`, which asks
 * the engine and then reads the boards again. The dialog for a new board is mounted only while it
 * is open, so its fields and its error start empty each time.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Field, FormDialog, IconButton, Input, Menu, MenuItem, Select, useConfirm } from '../ui/index.ts';
import { type BoardState, type BoardView, HQ_BOARD_SLUG } from './board-state.ts';

export function BoardChooser({ board, view }: { board: BoardState; view: BoardView }) {
  const { t } = useI18n();
  const [creating, setCreating] = useState(false);
  const [confirm, question] = useConfirm();
  // The default board gets a translated name only while it has none of its own: with '' or
  // 'Default' it is translated, but one renamed to 'Work' stays 'Work'. Any other board without a
  // name shows its slug.
  const nameOf = (slug: string, name = '') =>
    slug === 'default' && ['', 'Default'].includes(name) ? t('kanban.defaultBoard') : name || slug;
  const offered = [
    ...(view.hqAvailable ? [{ slug: HQ_BOARD_SLUG, name: t('kanban.hqBoard') }] : []),
    ...view.boards.map(({ slug, name }) => ({ slug, name: nameOf(slug, name) })),
  ];
  // Before anything is chosen this is '', which no real board matches, so the extra option below
  // takes that value and the select has something to show.
  const chosen = view.activeBoardSlug ?? '';
  // Looked up among the engine's boards alone, so the companion's board isn't found, and 'default'
  // is ruled out. Undefined disables the menu item and ends `archive` early.
  const removable = view.boards.find(({ slug }) => slug === view.activeBoardSlug && slug !== 'default');

  async function archive() {
    if (!removable) return;
    const label = t('kanban.archiveBoard');
    if (
      !(await confirm({
        title: label,
        text: t('kanban.confirmArchiveBoard', { title: removable.name }),
        confirmLabel: label,
      }))
    )
      return;
    // `act` shows a refusal as the board's action error and reads everything again either way.
    // That read takes the active board from what the engine then calls current, not from the slug
    // just removed.
    await board.act(
      'board',
      () => window.ostrelAPI.kanbanRemoveBoard(removable.slug, false, board.profile),
      'common.errorMessage',
    );
  }

  return (
    <>
      <Select aria-label={t('kanban.title')} value={chosen} onChange={board.chooseBoard}>
        {/* Until the boards are read. What was chosen last may be another agent's, or archived. */}
        {offered.every(({ slug }) => slug !== chosen) && (
          <option value={chosen}>
            {chosen === HQ_BOARD_SLUG
              ? t('kanban.hqBoard')
              : (view.boards.length > 0 && nameOf(chosen)) || t('common.loadingShort')}
          </option>
        )}
        {offered.map(({ slug, name }) => (
          <option key={slug} value={slug}>
            {name}
          </option>
        ))}
      </Select>
      <Menu trigger={<IconButton icon="more" label={t('kanban.boardOptions')} />}>
        <MenuItem icon="plus" onSelect={() => setCreating(true)}>
          {t('kanban.newBoard')}
        </MenuItem>
        <MenuItem icon="package" disabled={!removable} onSelect={archive}>
          {t('kanban.archiveBoard')}
        </MenuItem>
      </Menu>
      {creating && <NewBoardDialog board={board} onClose={() => setCreating(false)} />}
      {question}
    </>
  );
}

function NewBoardDialog({ board, onClose }: { board: BoardState; onClose(): void }) {
  const { t } = useI18n();
  const [slug, setSlug] = useState('');
  const [name, setName] = useState('');
  const [error, setError] = useState('');
  // 'team-2' passes; 'Team' and '-team' don't. Spaces around it are ignored because `create` trims
  // them too. An empty slug fails as well and so blocks submitting, but the field shows the rule
  // only once something is typed.
  const isSlug = /^[a-z0-9][a-z0-9-]*$/.test(slug.trim());

  async function create() {
    // A returned text means that no board was made: the dialog stays open with what was typed. On
    // success `createBoard` has already chosen the new board, so closing is all that is left.
    const refusal = await board.createBoard(slug.trim(), name.trim());
    if (refusal) setError(refusal);
    else onClose();
  }

  return (
    <FormDialog
      open
      title={t('kanban.newBoardTitle')}
      submitLabel={t('kanban.createBoard')}
      submitDisabled={!isSlug}
      error={error}
      onSubmit={create}
      onClose={onClose}
    >
      <Field label={t('kanban.fieldSlug')} error={slug.trim() && !isSlug && t('kanban.slugRule')}>
        <Input
          className="code"
          value={slug}
          placeholder={t('kanban.slugPlaceholder')}
          onChange={(event) => setSlug(event.target.value)}
        />
      </Field>
      <Field label={t('kanban.fieldDisplayName')}>
        <Input
          value={name}
          placeholder={t('kanban.displayNamePlaceholder')}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
    </FormDialog>
  );
}
