/*
 * Moves the focus between the cards of a board, reading the columns from the page anew at each
 * key, so no state has to follow the cards.
 */
import type { KeyboardEvent } from 'react';

const CARD = '[data-task]';
const top = (card: Element) => card.getBoundingClientRect().top;

/** The arrow keys lead from card to card, and sideways to the card at the same height of the next column that has any. */
export function walkCards(event: KeyboardEvent<HTMLElement>): void {
  const { key, target: card, currentTarget: board } = event;
  if (!(card instanceof HTMLElement && card.matches(CARD)) || event.altKey || event.ctrlKey || event.metaKey) return;
  const columns = [...board.children]
    .map((column) => [...column.querySelectorAll<HTMLElement>(CARD)])
    .filter((cards) => cards.length > 0);
  const at = columns.findIndex((cards) => cards.includes(card));
  const own = columns[at] ?? [];
  const place = own.indexOf(card);
  const forward = board.matches(':dir(rtl)') ? 'ArrowLeft' : 'ArrowRight';
  // Before the first column and after the last there is nothing, so `nearest` becomes undefined
  // and the focus stays.
  const beside = columns[at + (key === forward ? 1 : -1)] ?? [];
  // For a card at 100 and neighbours at 40, 90 and 200 the distances are 60, 10 and 100, so the
  // second is taken. On a tie the upper in page order wins.
  const [nearest] = beside.toSorted((one, other) => Math.abs(top(one) - top(card)) - Math.abs(top(other) - top(card)));
  const ways: Record<string, HTMLElement | undefined> = {
    ArrowUp: own[place - 1],
    ArrowDown: own[place + 1],
    ArrowLeft: nearest,
    ArrowRight: nearest,
    Home: own[0],
    End: own.at(-1),
  };
  if (!(key in ways)) return;
  // Also at an edge, where no card follows, so that the key doesn't scroll the board instead.
  event.preventDefault();
  ways[key]?.focus();
}
