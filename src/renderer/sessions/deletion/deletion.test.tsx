/*
 * Checks a deletion from its preview to its outcome, first through the exchange functions alone
 * and then through the mounted dialog. The engine is replaced by stubs that answer, refuse or stay
 * pending, so each test decides what the dialog learns and when. The last test covers the folder
 * labels that the dialog shows.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { projectLabel, projectLabels } from '../project-labels.ts';
import { SessionDeletionDialog } from './deletion-dialog.tsx';
import { readPreview, type SessionDeletionRequest, sendDeletion } from './exchange.ts';

/**
 * A sound row by default; `more` overrides single fields, so that a case can break one rule at a
 * time.
 */
const row = (id: string, more = {}) => ({ id, selectedIds: [id], segmentCount: 1, projectFolders: [], ...more });
/**
 * Being "bulk", it is sent through deleteSessions, whose counts are compared, and not through
 * deleteSession.
 */
const request: SessionDeletionRequest = { kind: 'bulk', ids: ['a', 'b'], profile: 'default' };
const preview = { conversations: [row('a'), row('b')], token: 'token' };
/**
 * The wrapping matters: the code is read from after the last colon, so this text yields just
 * `code`.
 */
const refuse = (code: string) => () => Promise.reject(new Error(`Error invoking remote method 'x': Error: ${code}`));
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const press = (element: HTMLElement) => act(async () => element.click());

beforeEach(() => void setLocale('en'));

// Unsound rows are dropped before counting. With "c" not asked for, both ids are still owned, but
// by 2 rows out of 3, so the answer fails. Two rows claiming "b" empty the whole result: 0 owned
// ids against 2.
test.each([
  ['a conversation is missing', [row('a')], 'token'],
  ['one was not asked for', [row('a'), row('b'), row('c')], 'token'],
  ['a row omits its own id', [row('a'), row('b'), row('a', { selectedIds: [] })], 'token'],
  ['two rows claim one session', [row('a', { selectedIds: ['a', 'b'], segmentCount: 2 }), row('b')], 'token'],
  ['a folder is blank', [row('a', { projectFolders: [' '] }), row('b')], 'token'],
  ['the token is blank', preview.conversations, ' '],
])('a preview is not believed when %s', async (_, conversations, token) => {
  stubApi({ previewSessionDeletion: () => ({ conversations, token }) });
  expect(await readPreview(request)).toBe('unverified');
});

test('a conversation that has joined a project since it was chosen is not offered', async () => {
  stubApi({
    previewSessionDeletion: () => ({ ...preview, conversations: [row('a', { projectFolders: ['/w'] }), row('b')] }),
  });
  // The user saw no folder for either id, while the preview reports one for "a": lengths 0 and 1
  // differ.
  expect(await readPreview({ ...request, folders: new Map(request.ids.map((id) => [id, []])) })).toBe('changed');
});

// Success needs both counts to match, so 1 deleted of 2 is an unknown result. The last case has
// words after a known code; codes are matched whole, so it counts as unknown too.
test.each([
  [() => ({ requested: 2, deleted: 2 }), 'deleted'],
  [() => ({ requested: 2, deleted: 1 }), 'unknownResult'],
  [refuse('session-deletion-not-written'), 'notWritten'],
  [refuse('session-deletion-scope-changed'), 'changed'],
  [refuse('session-deletion-scope-changed, maybe'), 'unknownResult'],
])('the outcome of a deletion, %#', async (deleteSessions, outcome) => {
  stubApi({ deleteSessions });
  expect(await sendDeletion(request, preview)).toBe(outcome);
});

test('a refused deletion needs a fresh preview and fresh consent, and nothing closes one that runs', async () => {
  let previews = 0;
  const running = Promise.withResolvers();
  // Only the first call is refused. Later ones return the pending promise, which holds the dialog
  // in its sending state until the test resolves it.
  const deleteSessions = vi.fn().mockImplementationOnce(refuse('session-deletion-scope-changed'));
  deleteSessions.mockReturnValue(running.promise);
  const conversations = [row('a', { projectFolders: ['/work/app'] }), row('b')];
  stubApi({ previewSessionDeletion: () => ({ conversations, token: `token${++previews}` }), deleteSessions });
  const [onCancel, onDeleted] = [vi.fn(), vi.fn()];
  await act(async () =>
    render(<SessionDeletionDialog request={request} current={() => true} onCancel={onCancel} onDeleted={onDeleted} />),
  );
  // Both rounds must start alike. The refusal leads to a second preview, and though its
  // conversations are the same, it is a new object, so the earlier tick no longer counts.
  for (const _ of ['refused', 'accepted']) {
    expect(document.activeElement).toBe(button('Cancel'));
    expect(button('Delete').disabled).toBe(true);
    await press(screen.getByRole('checkbox'));
    await press(button('Delete'));
  }
  // The second deletion is still pending here, so neither Escape nor another press may have an
  // effect.
  fireEvent.keyDown(document.body, { key: 'Escape' });
  await press(button('Deleting...'));
  await act(async () => running.resolve({ requested: 2, deleted: 2 }));
  // The third argument is the token: one call for each preview, and none from the extra press.
  expect(deleteSessions.mock.calls.map((call) => call[2])).toEqual(['token1', 'token2']);
  expect(onCancel).not.toHaveBeenCalled();
  expect(onDeleted).toHaveBeenCalledExactlyOnceWith(['a', 'b']);
});

test('of many conversations the one at work is named', async () => {
  stubApi({ previewSessionDeletion: () => preview });
  const props = { request, current: () => true, onCancel() {}, onDeleted() {}, blocked: true };
  await act(async () => render(<SessionDeletionDialog {...props} busyTitles={['Taxes']} />));
  expect(screen.getByText('Taxes')).toBeTruthy();
  // No row is in a project, so no consent is lacking: `blocked` alone disables the button.
  expect(button('Delete').disabled).toBe(true);
});

test('folders of the same name are told apart by their parents', () => {
  // Only the two "app" folders get a parent. A trailing slash is ignored, and the root keeps its
  // own path.
  const labels = projectLabels(['/work/a/app', '/home/b/app', '/srv/tool/', '/']);
  expect([...labels.values()]).toEqual(['app (/work/a)', 'app (/home/b)', 'tool', '/']);
  // With `true` the parent is added even to a single folder, here with backslashes.
  expect(projectLabel('C:\\work\\a\\', true)).toBe('a (C:\\work)');
});
