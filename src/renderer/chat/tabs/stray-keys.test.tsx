/*
 * Puts useStrayKeys into a small window with a message field, a second input, a button and a menu,
 * then presses keys or the mouse and looks at where words and focus went. The callback only moves
 * the focus and drops the letter handed to it. The letter still arrives, because the focus moves
 * during keydown, before the key writes anything.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { useStrayKeys } from './stray-keys.ts';

function Window({ inChat = true }: { inChat?: boolean }) {
  useStrayKeys(inChat, () => screen.getByLabelText('Message').focus());
  return (
    <>
      <textarea aria-label="Message" />
      <input aria-label="Name" />
      <button type="button">Pin</button>
      <div role="menu" tabIndex={-1} aria-label="Models" />
    </>
  );
}

test.each([
  ['a letter on a button begins the message', 'Pin', 'Hi you', 'Hi you'],
  ['a shortcut stays one', 'Pin', '{Control>}k{/Control}', ''],
  ['another field keeps its keys', 'Name', 'Hi', ''],
  ['a menu finds its rows by letters', 'Models', 'Hi', ''],
])('%s', async (_, at, keys, message) => {
  const user = userEvent.setup();
  render(<Window />);
  (screen.queryByLabelText(at) ?? screen.getByText(at)).focus();
  await user.keyboard(keys);
  expect(screen.getByLabelText('Message')).toHaveProperty('value', message);
});

// Only a keydown is sent, so nothing is pasted and the focus alone is checked. The second case is
// V's key on a Cyrillic layout, which has to be told by its code.
test.each([{ key: 'v' }, { key: 'м', code: 'KeyV' }])('what is pasted beside the message goes into it: %o', (key) => {
  render(<Window />);
  screen.getByText('Pin').focus();
  fireEvent.keyDown(screen.getByText('Pin'), { ...key, ctrlKey: true });
  expect(document.activeElement).toBe(screen.getByLabelText('Message'));
});

test('a blank works the button that keys have led to, and goes on with the message after a press', async () => {
  const user = userEvent.setup();
  render(<Window />);
  await user.click(screen.getByText('Pin'));
  await user.keyboard(' and');
  expect(screen.getByLabelText('Message')).toHaveProperty('value', ' and');
  // From the message, the first Tab reaches Name and the second the button. Now keys have led
  // there, so the blank isn't taken.
  await user.tab();
  await user.tab();
  await user.keyboard(' ');
  expect(document.activeElement).toBe(screen.getByText('Pin'));
});

test('a press leaves the focus where one writes', async () => {
  // The hook spares the focus only for a textarea inside a tabpanel, hence this wrapper.
  render(
    <div role="tabpanel">
      <Window />
    </div>,
  );
  screen.getByLabelText('Message').focus();
  await userEvent.click(screen.getByText('Pin'));
  expect(document.activeElement).toBe(screen.getByLabelText('Message'));
});

test('on other pages no key goes to the chat', async () => {
  render(<Window inChat={false} />);
  screen.getByText('Pin').focus();
  await userEvent.keyboard('Hi');
  expect(screen.getByLabelText('Message')).toHaveProperty('value', '');
});
