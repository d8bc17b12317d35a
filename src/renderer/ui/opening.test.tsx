/*
 * Renders dialogs that are open from the start and checks what has the focus, since that decides
 * what the first key does. The table pairs each dialog with a faked content height and the element
 * expected to be focused.
 */
import { cleanup, render } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { ConfirmDialog, Dialog, Input, SearchInput } from './index.ts';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const text = (
  <Dialog open isText title="About" onClose={() => {}}>
    <p>Long</p>
    <button type="button">Copy</button>
  </Dialog>
);
const form = (
  <Dialog open title="New" onClose={() => {}}>
    <Input />
  </Dialog>
);
const question = (
  <ConfirmDialog open title="Sure?" confirmLabel="Yes" cancelLabel="No" onConfirm={() => {}} onCancel={() => {}}>
    Long
  </ConfirmDialog>
);

test.each([
  ['a text to read', text, 0, '.body'],
  ['a form that must be scrolled', form, 900, 'input'],
  ['a question that must be scrolled', question, 900, '.body'],
  ['a short question', question, 0, 'footer button:first-child'],
])('%s opens at its beginning', (_, dialog, height, first) => {
  // Nothing is laid out here, so `clientHeight` is 0: a height of 900 makes the body count as
  // scrollable, 0 doesn't. All rectangles are zero as well, so the form's input doesn't lie below
  // the visible part and keeps the focus, while the question's buttons, outside the body, lose it
  // to the text.
  vi.spyOn(Element.prototype, 'scrollHeight', 'get').mockReturnValue(height);
  render(dialog);
  expect(document.activeElement).toBe(document.querySelector(`.dialog ${first}`));
});

test('what was searched for when a dialog was last open gives way to a new word', async () => {
  const onSearch = vi.fn();
  render(
    <Dialog open title="Chats" onClose={() => {}}>
      <SearchInput value="Sintra" onChange={onSearch} />
    </Dialog>,
  );
  // Nothing is clicked first: the key lands in the field that opening has focused. Were the old
  // word not selected, the call would get "Sintrab".
  await userEvent.keyboard('b');
  expect(onSearch).toHaveBeenCalledWith('b');
});
