/*
 * Gives the receipt finder an outbox that never finds the text stored, and a turn that has already
 * failed.
 */
import { expect, test, vi } from 'vitest';
import { createTurn } from '../rows/index.ts';
import { createReceiptFinder } from './lost-receipt.ts';

test('a word that is in doubt when its turn has ended unheard stays in the chat, where it is looked for', async () => {
  const shown: string[] = [];
  const find = createReceiptFinder({
    outbox: { isStored: async () => false, doubt: () => {} },
    transport: () => ({ catchUp: vi.fn() }),
    now: () => ({ engineIsOurs: false }),
    showRedirect: (text) => shown.push(text),
  });
  const fate = await find({ requestId: 'a', text: 'In French' }, { ...createTurn('user'), status: 'failed' });
  // A 'redirected' found by the lookup itself would show nothing here, as the turn isn't running.
  expect([fate, shown]).toEqual(['redirected', ['In French']]);
});
