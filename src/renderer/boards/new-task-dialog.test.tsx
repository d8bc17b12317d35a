/*
 * Takes the dialog through a mistyped folder and then a picked one, with the engine on another
 * machine. The stub knows only `/` and `/srv`, so `/srw` reads as null and counts as missing.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { t } from '../i18n/index.ts';
import { createBoardState } from './board-state.ts';
import { NewTaskDialog } from './new-task-dialog.tsx';

const press = (label: string) => userEvent.click(screen.getByRole('button', { name: t(label) }));

test('a task’s folder is one of the machine that the engine runs on', async () => {
  const { asked } = stubApi({
    listProfiles: () => [],
    // Any mode but `local` makes the browse button open the remote picker instead of the system's
    // folder dialog.
    getConnectionConfig: () => ({ mode: 'ssh' }),
    readDirectory: (path: string) => ({ '/': [{ name: 'srv', isDirectory: true }], '/srv': [] })[path] ?? null,
    // Refused on purpose: the message on screen tells that the request has gone out.
    kanbanCreateTask: () => ({ success: false, error: 'seen' }),
  });
  render(<NewTaskDialog board={createBoardState('default')} onClose={() => {}} />);
  await userEvent.type(screen.getByLabelText(t('kanban.fieldTitle')), 'Tidy');
  await userEvent.selectOptions(screen.getByLabelText(t('kanban.fieldWorkspace')), 'dir');
  await userEvent.type(screen.getByLabelText(t('common.home')), '/srw');
  await press('kanban.create');
  await screen.findByText(t('panels.folderMissing'));

  await press('kanban.browse');
  await userEvent.click(await screen.findByText('srv'));
  await press('chat.folderPicker.select');
  await press('kanban.create');
  await screen.findByText('seen');
  const created = asked.mock.calls.flatMap(([name, [input]]) => (name === 'kanbanCreateTask' ? [input] : []));
  // Exactly one entry, so the attempt with the missing folder never reached the engine.
  expect(created).toMatchObject([{ workspace: 'dir:/srv' }]);
});
