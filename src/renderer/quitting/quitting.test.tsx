/*
 * Drives the question before an end through the drawn dialog, with a stubbed bridge in place of
 * the engine. The first tests put entries in `losses`, which two registered readers hand over, and
 * then close the window or call `mayQuit` themselves. The later ones draw real forms and learn
 * from `wouldLose` whether their content counts as unsaved. The dialog is drawn before each test,
 * since it holds the `beforeunload` listener and the reader for forms.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { pause } from '../pause.ts';
import { Field, Form, Input } from '../ui/index.ts';
import { type Loss, mayQuit, nameInQuitQuestion, QuitQuestion, watchBackground } from './index.ts';

let losses: Loss[];
let forget: (() => void)[];
let asked: ReturnType<typeof stubApi>['asked'];

beforeEach(() => {
  losses = [];
  // Each reader looks up its entry when the question is put, so a test may fill `losses` after
  // this. An index beyond its end gives undefined, which names nothing.
  forget = [0, 1].map((n) => nameInQuitQuestion(() => losses[n]));
  ({ asked } = stubApi({ isServerAtWork: () => false }));
  vi.spyOn(window, 'close').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  render(<QuitQuestion />);
});
afterEach(() => {
  for (const off of forget) off();
  vi.restoreAllMocks();
});

/** The user closes the window. False: it stays for now. */
async function closeWindow(): Promise<boolean> {
  // Without `cancelable`, `preventDefault` would do nothing, and each close would seem to go
  // through.
  const event = new Event('beforeunload', { cancelable: true });
  await act(async () => void window.dispatchEvent(event));
  return !event.defaultPrevented;
}
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
/**
 * Looks only at the stub that `asked` holds now: a test that stubs the bridge anew and then needs
 * this must assign `asked` again.
 */
const hasQuit = () => asked.mock.calls.some(([name]) => name === 'quitApp');

test('a window with nothing to lose closes at once, and a change of identity asks before it cuts off a schedule', async () => {
  // Only the agent is at work. A restart asks about the engine and passes, while a change of
  // identity asks about the agent and so brings up the question.
  stubApi({ isServerAtWork: () => false, isAgentAtWork: () => true });
  expect(await closeWindow()).toBe(true);
  expect(await mayQuit('restart')).toBe(true);
  expect(screen.queryByRole('alertdialog')).toBeNull();
  const outcome = mayQuit('switch-identity');
  await screen.findByText('仍在后台运行的任务会就此中断，之后也不会继续。');
  await press('取消');
  expect(await outcome).toBe(false);
});

test.each([
  ['are at work', async () => true, true],
  ['have ended', async () => false, false],
  ['have an engine that keeps silent', () => new Promise<never>(() => {}), false],
])('closing asks before it ends helpers that work on after an answer: they %s', async (_, isServerAtWork, asks) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  stubApi({ isServerAtWork: () => true });
  void watchBackground();
  // The first look comes after 1000 ms and finds the engine at work. That answer is remembered
  // until the next look 5000 ms later, so the close below is held although the stub has changed by
  // then.
  await act(() => vi.advanceTimersByTimeAsync(1000));
  ({ asked } = stubApi({ isServerAtWork }));
  expect(await closeWindow()).toBe(false);
  // This is as long as a silent engine is waited for. Its silence then counts as nothing to lose,
  // and the app quits without a question.
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect([screen.queryByRole('alertdialog') !== null, hasQuit()]).toEqual([asks, !asks]);
  if (asks) await press('退出');
  expect([hasQuit(), await closeWindow()]).toEqual([true, true]);
  // The watching lives in the module and outlasts this test. Its second look is due 6000 ms after
  // the start; the clock stands at 2000, so 5000 more reach it. The new stub must be there by
  // then, or the silent engine would keep the loop waiting for good.
  stubApi();
  await vi.advanceTimersByTimeAsync(5000);
});

test('one question names all that would be lost; after the yes it is saved first, and nobody is asked again', async () => {
  const saved = Promise.withResolvers<void>();
  losses = [{ text: 'An answer.' }, { text: 'A call.', saving: { save: () => saved.promise, failed: '' } }];
  // The second close comes while the first question still stands: it is held as well, but puts no
  // question of its own.
  expect([await closeWindow(), await closeWindow()]).toEqual([false, false]);
  expect(screen.getByRole('alertdialog').textContent).toContain('An answer.A call.');
  await press('退出');
  expect(hasQuit()).toBe(false);
  // The end waits for this promise alone, as the first loss has nothing to save.
  await act(async () => saved.resolve());
  expect([hasQuit(), await closeWindow()]).toEqual([true, true]);
});

const hangs = () => new Promise<never>(() => {});
const fails = () => Promise.reject(new Error('disk full'));

// `waitMs` passes after each press. A failed save brings the second question at once, so 0 will
// do; one that hangs brings it only after the 5000 ms of patience.
test.each([
  ['a no', hangs, 0, ['取消'], false],
  ['a no while the saving hangs', hangs, 0, ['重启', '取消'], false],
  ['a failed save, and a no', fails, 0, ['重启', '取消'], false],
  ['a failed save, and a yes all the same', fails, 0, ['重启', '不保存并重启'], true],
  ['a save that hangs, and a yes all the same', hangs, 5000, ['重启', '不保存并重启'], true],
])('after %s', async (_, save, waitMs, answers, ends) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  losses = [{ text: 'An answer.' }, { text: 'A call.', saving: { save, failed: 'Can’t be saved.' } }];
  const outcome = mayQuit('restart');
  // The engine is asked before the question is put, so the dialog isn't there yet when `mayQuit`
  // returns its promise.
  await act(async () => {});
  for (const answer of answers) {
    // Only the label of the second question has this character. By then the call shows its
    // `failed` text, while the answer, which can't be saved, keeps its own.
    if (answer.includes('不'))
      expect(screen.getByRole('alertdialog').textContent).toContain('An answer.Can’t be saved.');
    await press(answer);
    await act(() => vi.advanceTimersByTimeAsync(waitMs));
  }
  expect(await outcome).toBe(ends);
  await act(async () => {});
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

function Task({ send }: { send(): Promise<string> }) {
  const [error, setError] = useState('');
  return (
    <Form onSubmit={async () => setError(await send())}>
      <Field label="Title" error={error}>
        <Input defaultValue="Roses" />
      </Field>
    </Form>
  );
}

/**
 * Puts the question and always takes it back, so a test can call this again and again. The outcome
 * is awaited because `mayQuit` refuses a second call while the first is under way.
 */
async function wouldLose(): Promise<boolean> {
  const outcome = mayQuit('restart');
  await act(() => pause(0));
  const asks = screen.queryByRole('alertdialog') !== null;
  if (asks) await press('取消');
  expect(await outcome).toBe(!asks);
  return asks;
}

test('what is typed in a form would be lost, unless it is being sent, was sent, or is gone', async () => {
  // Set anew by each sending, so the test decides when it ends and with which error; an empty one
  // means success.
  let answer = (_error: string) => {};
  const send = () =>
    new Promise<string>((resolve) => {
      answer = resolve;
    });
  const { unmount } = render(<Task send={send} />);
  const user = userEvent.setup();
  const field = screen.getByRole('textbox');
  await user.click(field);
  // Focus and a default value alone are no loss: "Roses" was not typed by the user.
  expect(await wouldLose()).toBe(false);
  await user.type(field, ' and tulips');
  expect(await wouldLose()).toBe(true);
  await user.type(field, '{Enter}');
  expect(await wouldLose()).toBe(false);
  await act(async () => answer('No such agent'));
  // A refusal makes the text count as unsaved again, though nobody has typed since.
  expect(await wouldLose()).toBe(true);
  await user.type(field, '{Enter}');
  await act(async () => answer(''));
  expect(await wouldLose()).toBe(false);
  await user.type(field, ' and lilies');
  expect(await wouldLose()).toBe(true);
  unmount();
  expect(await wouldLose()).toBe(false);
});

/** It shows dots for a key that was saved. */
function Key() {
  const [key, setKey] = useState('');
  return (
    <Form onSubmit={() => setKey('•'.repeat(key.length))}>
      <Input value={key} onChange={({ target }) => setKey(target.value)} />
    </Form>
  );
}

test('what a form itself writes into its fields would be no loss', async () => {
  render(<Key />);
  const user = userEvent.setup();
  await user.type(screen.getByRole('textbox'), 'sk-1');
  expect(await wouldLose()).toBe(true);
  await user.type(screen.getByRole('textbox'), '{Enter}');
  // The four characters of "sk-1" became four dots after the submit. The value differs from the
  // first one, yet it came from the form and not from the user.
  expect([screen.getByRole<HTMLInputElement>('textbox').value, await wouldLose()]).toEqual(['••••', false]);
});

// Here the submit handler returns false and no field shows an error, so the result alone has to
// keep the text unsaved.
test('what couldn’t be sent would be lost, also where a notice alone says so', async () => {
  render(
    <Form onSubmit={async () => false}>
      <Input />
    </Form>,
  );
  await userEvent.type(screen.getByRole('textbox'), 'sk-1{Enter}');
  expect(await wouldLose()).toBe(true);
});
