/*
 * Sends key events to walkCards over three columns, the middle one empty, and follows the focus.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { walkCards } from './walk.ts';

test('the arrow keys lead from card to card, past empty columns, and leave Alt to moving a task', () => {
  const cards = [['a1', 'a2'], [], ['c1']];
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: as on the board.
    <div onKeyDown={walkCards}>
      {cards.map((names) => (
        <section key={names.join()}>
          {names.map((name) => (
            <button key={name} type="button" data-task={name}>
              {name}
            </button>
          ))}
        </section>
      ))}
    </div>,
  );
  screen.getByText('a1').focus();
  // Each press goes to the card that has the focus now, so the keys in the list below form one
  // walk.
  const after = (key: string, altKey = false) => {
    fireEvent.keyDown(document.activeElement ?? document.body, { key, altKey });
    return document.activeElement?.textContent;
  };
  // The second ArrowDown stays on the last card, and ArrowLeft ends on a1 although the walk left
  // from a2: no earlier place is remembered.
  expect(['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowRight', 'ArrowLeft'].map((key) => after(key))).toEqual([
    'a2',
    'a2',
    'c1',
    'c1',
    'a1',
  ]);
  expect(after('ArrowRight', true)).toBe('a1');
});
