/*
 * Tests the two editors of the memory page for what they must not lose: the typed text when saving
 * is refused, and the keyboard's place when an editor closes.
 */
import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { MemoryEntries } from './entries.tsx';
import { Soul } from './soul.tsx';

test('when replacing a newer text fails, the page says why', async () => {
  await setLocale('en');
  // The list is also the state of the stub: the first write takes one refusal away, and from then
  // on `readSoul` answers 'Newer', as if someone else had saved.
  const refusals = ['changed-meanwhile', 'The file is read-only'];
  stubApi({
    readSoul: () => (refusals.length === 2 ? 'Old' : 'Newer'),
    writeSoul: () => Promise.reject(new Error(refusals.shift())),
  });
  render(<Soul profile="default" place="here" visible />);
  await userEvent.type(await screen.findByRole('textbox'), ' and mine');
  await userEvent.click(screen.getByRole('button', { name: 'Save' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Replace with mine' }));
  await screen.findByText('The file is read-only');
  // Neither the conflict nor the second refusal may put 'Newer' in place of what was typed.
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('Old and mine');
});

test('Escape leaves an entry’s editor only while nothing is typed, and the focus returns to its row', async () => {
  await setLocale('en');
  stubApi({});
  const entries = ['One', 'Two'].map((content, index) => ({ content, index }));
  render(<MemoryEntries entries={entries} profile="default" place="here" onRefresh={async () => {}} />);
  // Asked anew each time, because the editor replaces the row and its button is a new element
  // afterwards.
  const second = () => screen.getAllByRole('button', { name: 'Edit' })[1] as HTMLElement;
  await userEvent.click(second());
  // 'Two!' differs from what was read, so Escape must do nothing; the Backspace below restores
  // 'Two', and Escape closes.
  await userEvent.keyboard('!{Escape}');
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
  await userEvent.keyboard('{Backspace}{Escape}');
  expect(document.activeElement).toBe(second());
});
