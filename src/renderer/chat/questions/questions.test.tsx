/*
 * Plays through the moments at which an answer on a card could go wrong: given too early, given
 * unread, lost on the way, or given twice. Fake timers step over the short wait after a card
 * appears, and promises settled by hand decide when an answer arrives. The cards run with their
 * real hooks; only the view of the end mark is simulated.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setLocale } from '../../i18n/index.ts';
import { stubSight } from '../../sight.fixture.ts';
import type { ClarifyMessage } from '../rows/index.ts';
import type { AskedSecret } from '../transport/index.ts';
import { Approval, ClarifyCard, createSight, SecretCard } from './index.ts';

// The tests find buttons by their English labels, so this has to come before any render.
setLocale('en');

test('a command is shown as it would run, and approved only once its end was in sight, and not at once', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const look = stubSight();
  const sight = createSight();
  const onApprove = vi.fn(async () => {});
  // Holds a right-to-left override, a blank-looking filler, a tag character and a carriage return.
  // All four must come out spelled as escapes, while the ordinary line break stays one.
  const request = { id: '1', steps: [{ text: 'Lists\nls \u202e; rm -r ~\u3164\u{e0041}\r' }] };
  render(<Approval request={request} sight={sight} onApprove={onApprove} onDeny={onApprove} />);
  expect(screen.getByText(/^Lists/).textContent).toBe('Lists\nls \\u202e; rm -r ~\\u3164\\ue0041\\u000d');
  const press = () => fireEvent.click(screen.getByText('Approve'));

  look(false);
  press();
  // Too early comes before unread: until the wait is over the request counts as `new`, whether its
  // end was seen or not.
  expect(sight.lacks('1')).toBe('new');
  act(() => void vi.advanceTimersByTime(600));
  press();
  expect(sight.lacks('1')).toBe('unread');
  // The button points to the hint, so a screen reader can tell why it doesn't work.
  expect(screen.getByText('Approve').getAttribute('aria-describedby')).toBe(screen.getByText(/Scroll to the end/).id);
  expect(onApprove).not.toHaveBeenCalled();

  look(true);
  look(false);
  // Having seen the end once is enough, though it is out of view again. Request 2 was never shown
  // and stays `new`.
  expect([sight.lacks('1'), sight.lacks('2')]).toEqual([undefined, 'new']);
  press();
  expect(onApprove).toHaveBeenCalledOnce();
});

// `delivered` is what the answer resolves to, or `undefined` if nothing was sent. `isLate` lets it
// resolve only after the card has closed.
test.each([
  ['never sent', undefined, false, [['Half an answer']]],
  ['not delivered', false, false, [['Half an answer']]],
  ['delivered', true, false, []],
  ['not delivered, which shows later', false, true, [['Half an answer']]],
  ['delivered, which shows later', true, true, []],
])('what was typed on a card that closes is kept unless it arrived: %s', async (_, delivered, isLate, left) => {
  const answered = Promise.withResolvers<boolean>();
  const settle = () => act(async () => answered.resolve(delivered === true));
  const msg: ClarifyMessage = { id: 'q', role: 'agent', kind: 'clarify', requestId: 'r', question: '?', choices: [] };
  const given = { onAnswer: () => answered.promise, onAnswerLeft: vi.fn() };
  const { rerender } = render(<ClarifyCard msg={msg} {...given} />);
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Half an answer' } });
  if (delivered !== undefined) fireEvent.click(screen.getByText('Send'));
  if (!isLate) await settle();
  // A resolved message swaps the open question for its answer, which unmounts the text field.
  rerender(<ClarifyCard msg={{ ...msg, resolved: true }} {...given} />);
  // Resolves the late cases. For the others the promise is already settled, and a second `resolve`
  // changes nothing.
  await settle();
  // The full list of calls is compared, so text handed back twice would fail as well. In the late,
  // undelivered case the unmount keeps quiet and the failed answer hands the text back afterwards.
  expect(given.onAnswerLeft.mock.calls).toEqual(left);
});

test('a click that was meant for what stood there before chooses no answer', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const choices = ['Delete it'];
  const msg: ClarifyMessage = { id: 'q', role: 'agent', kind: 'clarify', requestId: 'r', question: '?', choices };
  const onAnswer = vi.fn(async () => true);
  render(<ClarifyCard msg={msg} onAnswer={onAnswer} onAnswerLeft={() => {}} />);
  // The card has only just appeared, so this press is dropped and not kept for later.
  fireEvent.click(screen.getByText('Delete it'));
  expect(onAnswer).not.toHaveBeenCalled();
  act(() => void vi.advanceTimersByTime(600));
  fireEvent.click(screen.getByText('Delete it'));
  expect(onAnswer).toHaveBeenCalledWith('r', 'Delete it');
});

test('the button that opened the window for a secret opens one, and can keep the focus meanwhile', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const closed = Promise.withResolvers<boolean>();
  const onEnter = vi.fn(() => closed.promise);
  const request: AskedSecret = { requestId: 'r', kind: 'sudo', variable: '', prompt: '' };
  // Both handlers are the same mock, so a refusal would be counted too.
  render(<SecretCard request={request} onEnter={onEnter} onRefuse={onEnter} />);
  act(() => void vi.advanceTimersByTime(600));
  const button = screen.getByText('Enter password');
  fireEvent.click(button);
  fireEvent.click(button);
  // The second click opens nothing, yet the button isn't natively disabled, since that could cost
  // it the focus.
  expect([onEnter.mock.calls.length, button.matches(':disabled')]).toEqual([1, false]);
  // Once the window's promise has settled, even with `false`, the button works again.
  await act(async () => closed.resolve(false));
  fireEvent.click(button);
  expect(onEnter).toHaveBeenCalledTimes(2);
});
