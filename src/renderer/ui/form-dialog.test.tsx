/*
 * Drives `FormDialog` as a user would, by keys and by the names of its buttons. The first test
 * counts the calls of `onClose` to tell the ways out that ask from those that don't. The second
 * holds a submission open with a promise and looks at what the field takes meanwhile.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { AppModalBlockedContext, FormDialog, Input } from './index.ts';

test('what was written is given up only after a question, or by Cancel, or behind the sign-in gate', async () => {
  stubApi();
  await setLocale('en');
  const onClose = vi.fn();
  // Since `onClose` is a mock, `open` stays true and one dialog can be dismissed again and again.
  const screenWith = (gate: boolean) => (
    <AppModalBlockedContext value={gate}>
      <FormDialog open unsaved title="New task" submitLabel="Create" onSubmit={() => {}} onClose={onClose}>
        <input />
      </FormDialog>
    </AppModalBlockedContext>
  );
  const { rerender } = render(screenWith(false));
  const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));

  await userEvent.keyboard('{Escape}');
  await press('Keep editing');
  await press('Close');
  await userEvent.keyboard('{Escape}'); // answers the question with no
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  await press('Discard');
  expect(onClose).toHaveBeenCalledTimes(1);
  await press('Cancel');
  expect(onClose).toHaveBeenCalledTimes(2);
  // No button is pressed here: the gate alone causes the third call. With `blocked` set, `dismiss`
  // never reaches its `await`, so the call has come before the next line checks it.
  rerender(screenWith(true));
  expect(onClose).toHaveBeenCalledTimes(3);
});

test('what is typed while it is being sent is not taken, since the dialog closes with it', async () => {
  stubApi();
  await setLocale('en');
  const sending = Promise.withResolvers<void>();
  render(
    <FormDialog open title="New task" submitLabel="Create" onSubmit={() => sending.promise} onClose={() => {}}>
      <Input defaultValue="Water" />
    </FormDialog>,
  );
  const field = screen.getByRole<HTMLInputElement>('textbox');
  // Enter starts the submission in the middle of the typing, so “ and more” falls into the time
  // when `busy` is true.
  await userEvent.type(field, ' the roses{Enter} and more');
  expect(field.value).toBe('Water the roses');
  sending.resolve();
  await userEvent.type(field, ', please');
  expect(field.value).toBe('Water the roses, please');
});
