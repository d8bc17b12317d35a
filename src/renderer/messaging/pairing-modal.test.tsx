/*
 * Checks that the pairing dialog claims an empty list only after it has read one. One request is
 * held back by hand, the other is refused at once.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { PairingApprovalModal } from './pairing-modal.tsx';

test('nobody is said to wait or to be approved before that was read, nor when it can’t be', async () => {
  await setLocale('en');
  const waiting = Promise.withResolvers();
  stubApi({
    listPendingPairings: () => waiting.promise,
    listApprovedPairings: () => ({ ok: false, error: 'The list is damaged.' }),
  });
  render(<PairingApprovalModal platform="telegram" name="Telegram" profile="default" onClose={() => {}} />);
  // One for each list: the refused reply doesn't show yet, because the dialog waits for both
  // requests.
  expect(screen.getAllByText('Loading...')).toHaveLength(2);
  expect(screen.queryByText(/No pairing requests|No contacts/)).toBeNull();
  // Now the pending list is known to be empty, while the approved one failed. That one shows
  // neither "Loading" nor "No contacts", only the error.
  await act(async () => waiting.resolve({ ok: true, pending: [] }));
  screen.getByText('No pairing requests are pending.');
  screen.getByText('The list is damaged.');
  expect(screen.queryByText(/No contacts|Loading/)).toBeNull();
});
