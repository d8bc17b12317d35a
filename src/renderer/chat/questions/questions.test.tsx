import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import type { ClarifyMessage } from '../rows/index.ts';
import { Approval, ClarifyCard } from './index.ts';

setLocale('en');

test('a command is shown as it would run, and the rest of a double click approves nothing', () => {
  const onApprove = vi.fn(async () => {});
  render(<Approval text={'Lists\nls \u202e; rm -r ~\r'} onApprove={onApprove} onDeny={onApprove} />);
  expect(screen.getByRole('alert').textContent).toBe('Lists\nls \\u202e; rm -r ~\\u000d');
  fireEvent.click(screen.getByText('Approve'), { detail: 2 });
  expect(onApprove).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText('Approve'), { detail: 1 });
  expect(onApprove).toHaveBeenCalledOnce();
});

test.each([
  ['never sent', undefined, [['Half an answer']]],
  ['not delivered', false, [['Half an answer']]],
  ['delivered', true, []],
])('what was typed on a card that closes is kept unless it arrived: %s', async (_, delivered, left) => {
  const msg: ClarifyMessage = { id: 'q', role: 'agent', kind: 'clarify', requestId: 'r', question: '?', choices: [] };
  const given = { onAnswer: async () => delivered === true, onAnswerLeft: vi.fn() };
  const { rerender } = render(<ClarifyCard msg={msg} {...given} />);
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Half an answer' } });
  if (delivered !== undefined) await act(async () => fireEvent.click(screen.getByText('Send')));
  rerender(<ClarifyCard msg={{ ...msg, resolved: true }} {...given} />);
  expect(given.onAnswerLeft.mock.calls).toEqual(left);
});
