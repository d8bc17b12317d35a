/*
 * Runs the profiles page against a stubbed API with fake timers, inside the real provider of the
 * profile editor. The cases cover the mark of a starting gateway, a refused switch, and the name
 * field of the creation dialog. The last ones call the switch function directly, to check which
 * reason it gives for a refusal.
 */
import { act, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProfileSummary } from '../../shared/engine/profiles.ts';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import Agents from './agents.tsx';
import { ProfileModalProvider } from './editor/service.tsx';
import { switchEngineTo } from './refusals.ts';

const profiles = ['default', 'one', 'two'].map((id) => ({ id, name: id, skillCount: 0 }) as ProfileSummary);
/**
 * Looks only inside one profile's table row, since the same texts and buttons occur in each.
 */
const row = (name: string) => within(screen.getByText(name).closest('tr') as HTMLElement);
/**
 * Fires the timers due in that time and lets promises settle, inside `act` so that the page is
 * rendered before the next check. With 0 it just lets pending answers arrive.
 */
const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

beforeEach(async () => {
  await setLocale('en');
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

/**
 * `answers` come last, so a test can replace the list as well. The switch is the real function
 * behind a spy: refusals come about as in the application, and its arguments can still be checked.
 */
async function show(answers: Parameters<typeof stubApi>[0]) {
  const { asked } = stubApi({ listProfiles: () => profiles, ...answers });
  const props = { reload: vi.fn(async () => profiles), switchProfile: vi.fn(switchEngineTo) };
  render(
    <ProfileModalProvider profiles={profiles} reload={props.reload} deleteProfile={vi.fn()}>
      <Agents activeProfile="default" profiles={profiles} {...props} />
    </ProfileModalProvider>,
  );
  // Lets the page's first reading of the list finish before a test acts.
  await pass();
  return { asked, ...props };
}

test('the starting mark follows the latest switch, and goes after fifteen looks', async () => {
  const { reload } = await show({ setActiveProfile: () => true });
  for (const name of ['one', 'two']) {
    fireEvent.click(screen.getByText(name));
    await pass();
    await pass(1000);
  }
  expect(row('one').queryByText('Starting…')).toBeNull();
  // Counts from here on only. A watch still running for 'one' would push the number past 14.
  reload.mockClear();
  await pass(9000);
  row('two').getByText('Starting…');
  await pass(60_000);
  expect([row('two').queryByText('Starting…'), reload.mock.calls.length]).toEqual([null, 14]);
});

test('when the engine stays with its profile, the page says so', async () => {
  const { switchProfile } = await show({ setActiveProfile: () => false });
  fireEvent.click(row('one').getByRole('button', { name: 'Chat' }));
  fireEvent.click(screen.getByText('two'));
  await pass();
  expect(screen.getByRole('alert').textContent).toBe('Could not switch profiles');
  // The chat button passes true, a click on the row false. That click had set the starting mark,
  // and the refusal took it back.
  expect([switchProfile.mock.calls, screen.queryByText('Starting…')]).toEqual([
    [
      ['one', true],
      ['two', false],
    ],
    null,
  ]);
});

test('a name is made small, and else stays under the rule that it breaks, and a refusal keeps the dialog open', async () => {
  const { asked } = await show({ createProfile: () => ({ success: false, error: 'profile-exists' }) });
  fireEvent.click(screen.getByRole('button', { name: 'New profile' }));
  const name = screen.getByLabelText<HTMLInputElement>('Name');
  // The ü survives the lowercasing but doesn't fit the rule for names, so the help text turns up
  // as an error.
  fireEvent.change(name, { target: { value: 'Büro' } });
  expect([name.value, screen.getByRole('alert').textContent]).toEqual(['büro', expect.stringMatching(/^Up to 64/)]);
  // An input method goes on from what stands there.
  fireEvent.input(name, { target: { value: 'Bü' }, isComposing: true });
  expect(name.value).toBe('Bü');
  // Only now is the text lowercased; during the composition it was left as typed.
  fireEvent.compositionEnd(name);
  expect(name.value).toBe('bü');
  fireEvent.submit(name);
  await pass();
  // The submit event did reach the form, but an unfit name ends there without a call.
  expect(asked).not.toHaveBeenCalledWith('createProfile', expect.anything());
  // The space in front is trimmed away. Unticking the box then leaves out the source, hence
  // `['one', undefined]` below.
  fireEvent.change(name, { target: { value: ' one' } });
  fireEvent.click(screen.getByRole('checkbox'));
  fireEvent.submit(screen.getByLabelText('Name'));
  await pass();
  expect(asked).toHaveBeenCalledWith('createProfile', ['one', undefined]);
  expect(screen.getByRole('alert').textContent).toMatch(/already/);
});

// Three kinds of refusal: a plain false, an error with readable words, and one that carries only a
// code inside Electron's wrapping. Only the words are shown as they are; the other two give the
// general text.
test.each([
  ['stays with its profile', () => false, /^Could not switch profiles$/],
  ['has words for it', () => Promise.reject(new Error('引擎正忙')), /^引擎正忙$/],
  [
    'has only a code for it',
    () => Promise.reject(new Error("Error invoking remote method 'set-active-profile': root-locked")),
    /^Could not switch profiles$/,
  ],
])('why the engine refuses a profile when it %s', async (_, setActiveProfile, reason) => {
  stubApi({ listProfiles: () => profiles, setActiveProfile });
  expect(await switchEngineTo('one')).toMatch(reason);
});
