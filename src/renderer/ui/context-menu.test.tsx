/*
 * Opens the same menu by the right mouse button and then by Shift+F10, and compares where the
 * focus lands: on the menu itself, or on an item.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { ContextMenu, MenuItem } from './index.ts';

test('a menu that was opened by key begins at its first item that can be chosen', async () => {
  const items = (
    <>
      <MenuItem disabled>Open</MenuItem>
      <MenuItem>Rename</MenuItem>
    </>
  );
  render(
    <ContextMenu label="Chat" items={items}>
      <button type="button">Taxes</button>
    </ContextMenu>,
  );
  const user = userEvent.setup();
  await user.pointer({ target: screen.getByText('Taxes'), keys: '[MouseRight]' });
  expect(document.activeElement?.role).toBe('menu');
  // Closing gives the focus back to the button, which needs it for the next keys to reach the
  // handler of `ContextMenu`.
  await user.keyboard('{Escape}');
  await user.keyboard('{Shift>}{F10}{/Shift}');
  expect(document.activeElement?.textContent).toBe('Rename');
});
