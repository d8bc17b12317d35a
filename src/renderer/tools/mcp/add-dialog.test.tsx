/*
 * Takes the add dialog by keyboard through a refused attempt for the name and one for the URL to a
 * successful submit, checking message and focus on the way.
 */
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { AddServerDialog } from './add-dialog.tsx';

test('a field is called wrong from the first attempt on until it is right', async () => {
  stubApi();
  await setLocale('en');
  const onAdd = vi.fn(async () => undefined);
  render(<AddServerDialog onAdd={onAdd} onClose={() => {}} />);
  // Finds the faulty field as the element right before the alert, so it relies on the message
  // directly following its input.
  const wrong = () => screen.queryByRole('alert')?.previousElementSibling?.id;
  const name = screen.getByLabelText('Name');
  expect(wrong()).toBeUndefined();
  await userEvent.type(name, '{Enter}');
  expect([wrong(), document.activeElement]).toEqual([name.id, name]);
  // A lone hyphen is still no valid name, so the message must survive this keystroke.
  await userEvent.type(name, '-');
  expect(wrong()).toBe(name.id);
  await userEvent.type(name, '{Backspace}github');
  expect(wrong()).toBeUndefined();
  await userEvent.type(name, '{Enter}');
  const url = screen.getByLabelText('URL');
  expect([wrong(), document.activeElement]).toEqual([url.id, url]);
  await userEvent.type(url, 'https://mcp.example/{Enter}');
  expect(onAdd).toHaveBeenCalledWith({ type: 'http', name: 'github', url: 'https://mcp.example/', auth: '' });
});
