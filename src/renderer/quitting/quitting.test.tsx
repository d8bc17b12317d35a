import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { FormDialog } from '../ui/index.ts';
import { type Loss, mayQuit, nameInQuitQuestion, QuitQuestion } from './index.ts';

let losses: Loss[];
let forget: (() => void)[];
let asked: ReturnType<typeof stubApi>['asked'];

beforeEach(() => {
  losses = [];
  forget = [0, 1].map((n) => nameInQuitQuestion(() => losses[n]));
  ({ asked } = stubApi());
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
  const event = new Event('beforeunload', { cancelable: true });
  await act(async () => void window.dispatchEvent(event));
  return !event.defaultPrevented;
}
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
const hasQuit = () => asked.mock.calls.some(([name]) => name === 'quitApp');

test('a window with nothing to lose closes at once', async () => {
  expect(await closeWindow()).toBe(true);
  expect(await mayQuit('restart')).toBe(true);
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

test('one question names all that would be lost; after the yes it is saved first, and nobody is asked again', async () => {
  const saved = Promise.withResolvers<void>();
  losses = [{ text: 'An answer.' }, { text: 'A call.', saving: { save: () => saved.promise, failed: '' } }];
  expect([await closeWindow(), await closeWindow()]).toEqual([false, false]);
  expect(screen.getByRole('alertdialog').textContent).toContain('An answer.A call.');
  await press('退出');
  expect(hasQuit()).toBe(false);
  await act(async () => saved.resolve());
  expect([hasQuit(), await closeWindow()]).toEqual([true, true]);
});

const hangs = () => new Promise<never>(() => {});
const fails = () => Promise.reject(new Error('disk full'));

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
  await act(async () => {});
  for (const answer of answers) {
    if (answer.includes('不'))
      expect(screen.getByRole('alertdialog').textContent).toContain('An answer.Can’t be saved.');
    await press(answer);
    await act(() => vi.advanceTimersByTimeAsync(waitMs));
  }
  expect(await outcome).toBe(ends);
  await act(async () => {});
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

test('a dialog that is half filled in is a loss until it closes', async () => {
  const dialog = (unsaved: boolean) => (
    <FormDialog open title="New task" submitLabel="Create" unsaved={unsaved} onSubmit={() => {}} onClose={() => {}}>
      <p />
    </FormDialog>
  );
  const { rerender, unmount } = render(dialog(false));
  expect(await closeWindow()).toBe(true);
  rerender(dialog(true));
  expect(await closeWindow()).toBe(false);
  await press('取消');
  unmount();
  expect(await closeWindow()).toBe(true);
});
