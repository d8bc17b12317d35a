/*
 * Renders the whole board page against a stubbed API and drives it by keyboard and pointer as a
 * user would. Each test hands `show` the answers that matter to it. Those answers often close over
 * a mutable list, so that an action changes what the next listing returns. What the page does
 * after its own reloads is awaited with `findBy…` or `expect.poll`, since a direct assertion would
 * run too early.
 */
import { render, screen, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { Kanban } from './kanban.tsx';

/**
 * The title doubles as the id, so one string finds a card by its text and its task in a stub.
 */
const task = (id: string, status: string) => ({ id, title: id, status, priority: 0 });
const answer = (data?: unknown) => ({ success: true, data });

/**
 * The order counts: the locale comes first because the tests look for English labels, and the stub
 * must stand before the first render. `answers` is spread last, so a test can replace the defaults
 * above it.
 */
async function show(answers: Parameters<typeof stubApi>[0]): Promise<void> {
  await setLocale('en');
  stubApi({
    listProfiles: () => [],
    kanbanListBoards: () => answer([{ slug: 'a' }]),
    kanbanCurrentBoard: () => answer({ slug: 'a' }),
    kanbanListKavrinHqTasks: () => ({ success: false }),
    ...answers,
  });
  render(<Kanban profile="default" connection="here" visible />);
}

test('in a column too long to be drawn whole, a task created or moved there is drawn and has the focus', async () => {
  const tasks = ['triage', 'ready'].flatMap((status) =>
    Array.from({ length: 60 }, (_, at) => task(`${status} ${at}`, status)),
  );
  await show({
    kanbanListTasks: () => answer(tasks.map((it) => ({ ...it }))),
    // `push` returns the new length, so the index one below it is the task just added.
    kanbanCreateTask: ({ title }: { title: string }) => answer(tasks[tasks.push(task(title, 'triage')) - 1]),
    // Changes the task within the shared list, so the next listing has it under `ready`. The
    // listing hands out copies, which keeps this change from reaching objects the page already
    // holds.
    kanbanPromoteTask: (id: string) =>
      answer(Object.assign(tasks.find((it) => it.id === id) ?? {}, { status: 'ready' })),
  });
  await screen.findByText('triage 1');
  await userEvent.click(screen.getByRole('button', { name: 'New task' }));
  await userEvent.type(screen.getByRole('textbox', { name: 'Title' }), 'Flowers{Enter}');
  const place = () =>
    `${document.activeElement?.textContent} in ${document.activeElement?.closest('section')?.getAttribute('aria-label')}`;
  await expect.poll(place).toBe('Flowers in Triage');
  await userEvent.keyboard('{Alt>}{ArrowRight}{/Alt}');
  await expect.poll(place).toBe('Flowers in Ready');
  // Shows that the column is still drawn only in part; otherwise finding the moved card there
  // would prove nothing.
  expect(screen.queryByText('ready 55')).toBeNull();
});

test('who archives a task goes on at the one below it', async () => {
  let tasks = ['Lilies', 'Roses', 'Tulips'].map((id) => task(id, 'ready'));
  await show({
    kanbanListTasks: () => answer(tasks.map((it) => ({ ...it }))),
    kanbanGetTask: () => answer({ comments: [], events: [] }),
    kanbanArchiveTask(id: string) {
      tasks = tasks.filter((it) => it.id !== id);
      return answer();
    },
  });
  (await screen.findByRole('button', { name: 'Roses' })).focus();
  await userEvent.keyboard('{Enter}');
  await userEvent.click(await screen.findByRole('button', { name: 'Archive' }));
  // The panel and the dialog both have an Archive button, so the search is confined to the dialog.
  await userEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Archive' }));
  await expect.poll(() => document.activeElement?.textContent).toBe('Tulips');
});

test('the archived tasks come into sight when they are switched on, once they are there', async () => {
  const revealed: (string | null)[] = [];
  // Records the text an element has at the moment it is scrolled to. Scrolling before the cards
  // had arrived would leave an entry without `Roses`.
  vi.spyOn(Element.prototype, 'scrollIntoView').mockImplementation(function (this: Element) {
    revealed.push(this.textContent);
  });
  await show({
    kanbanListTasks: ({ includeArchived }: { includeArchived: boolean }) =>
      answer([task('Lilies', 'ready'), ...(includeArchived ? [task('Roses', 'archived')] : [])]),
  });
  await screen.findByText('Lilies');
  await userEvent.click(screen.getByRole('switch', { name: 'Archived' }));
  await expect.poll(() => revealed).toEqual(['Archived 1Roses']);
});

test('a comment is shown formatted, as the description is', async () => {
  const comments = [{ author: 'writer', body: 'It is **done**', created_at: 1 }];
  await show({
    kanbanListTasks: () => answer([task('Lilies', 'ready')]),
    kanbanGetTask: () => answer({ comments, events: [] }),
  });
  await userEvent.click(await screen.findByText('Lilies'));
  expect((await screen.findByText('done')).tagName).toBe('STRONG');
});

test.each([
  ['was stored', 'Lilies', '', 0],
  ['was not', 'Roses', 'Ask Bo', 1],
])('a comment whose answer was lost leaves its field only if it %s', async (_, title, left, refusals) => {
  // The same text already stands there once, so finding it is no proof of storage. With `Lilies`
  // the count goes from 1 to 2; with `Roses` it stays at 1.
  const comments = [{ author: 'me', body: 'Ask Bo', created_at: 1 }];
  await show({
    kanbanListTasks: () => answer([task(title, 'ready')]),
    // A copy, so that the later `push` can't alter the comments handed out before it.
    kanbanGetTask: () => answer({ comments: [...comments], events: [] }),
    kanbanCommentTask(_id: string, body: string) {
      if (title === 'Lilies') comments.push({ author: 'me', body, created_at: 2 });
      return { success: false, errorCode: 'unreachable', error: 'No line.' };
    },
  });
  await userEvent.click(await screen.findByText(title));
  await screen.findByText('Ask Bo');
  const field = screen.getByRole<HTMLInputElement>('textbox', { name: 'Add a comment' });
  await userEvent.type(field, 'Ask Bo{Enter}');
  // Both values are compared in one poll: the text left in the field and how often the error is
  // shown.
  const outcome = () => [field.value, screen.queryAllByText('No line.').length];
  await expect.poll(outcome, { timeout: 5000 }).toEqual([left, refusals]);
});

test('the reason for blocking a task is there again when the engine refused it', async () => {
  await show({
    kanbanListTasks: () => answer([task('Lilies', 'ready')]),
    kanbanBlockTask: () => ({ success: false, error: 'Locked.' }),
  });
  // Used twice: once to write the reason, and again after the refusal to see what the field starts
  // with.
  const open = async () => {
    await userEvent.click(screen.getByRole('button', { name: 'Options' }));
    await userEvent.click(await screen.findByRole('menuitem', { name: 'Block' }));
    return screen.findByRole<HTMLInputElement>('textbox');
  };
  await screen.findByText('Lilies');
  await userEvent.type(await open(), 'No water{Enter}');
  await screen.findByText('Locked.');
  expect((await open()).value).toBe('No water');
});

test('no board is named before the agent’s own are read', async () => {
  localStorage.setItem('quorvel:kanban:active-board', 'garden');
  const boards = Promise.withResolvers<object>();
  // `show` doesn't wait for the boards, so it returns while their promise is still open and the
  // chooser can be seen in that state.
  await show({ kanbanListBoards: () => boards.promise, kanbanListTasks: () => answer([]) });
  const chooser = screen.getByRole('combobox', { name: 'Board' });
  expect(chooser.textContent).toBe('Loading');
  boards.resolve(answer([{ slug: 'a' }]));
  await expect.poll(() => chooser.textContent).toBe('a');
});
