import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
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
  losses = [{ text: 'An answer.' }, { text: 'A call.', save: () => saved.promise }];
  expect([await closeWindow(), await closeWindow()]).toEqual([false, false]);
  expect(screen.getByRole('alertdialog').textContent).toContain('An answer.A call.');
  await press('退出');
  expect(hasQuit()).toBe(false);
  await act(async () => saved.resolve());
  expect([hasQuit(), await closeWindow()]).toEqual([true, true]);
});

test('Quorvel stays after a no, and where something could not be saved', async () => {
  losses = [{ text: 'A call.', save: () => Promise.reject(new Error('disk full')) }];
  const restarts: boolean[] = [];
  for (const answer of ['取消', '重启']) {
    void mayQuit('restart').then((may) => restarts.push(may));
    await act(async () => {});
    await press(answer);
  }
  expect([restarts, await closeWindow(), hasQuit()]).toEqual([[false, false], false, false]);
});
