/*
 * Checks how the active profile is named and what the menu does when another profile is chosen.
 * The naming cases call managementLabel directly, while the switching cases render the component
 * and hold back the answer of onSwitch.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { setLocale } from '../../i18n/index.ts';
import { Toasts } from '../../ui/index.ts';
import { managementLabel, ProfileSwitcher } from './profile-switcher.tsx';

const profile = (id: string, name = id) =>
  ({ id, name, isDefault: id === 'default', isActive: false, skillCount: 1, gatewayRunning: false }) as ProfileSummary;
/**
 * The blank name is two spaces, so it only counts as missing once it has been trimmed.
 */
const profiles = [profile('default'), profile('research', 'Research'), profile('blank', '  ')];

// The queries below look for English words such as "Management", so the language must be set
// before rendering.
beforeEach(() => void setLocale('en'));

// The translator passed in returns its key, so the expected texts are keys. 'gone' is in no list
// and stands for an active profile that can't be found.
test.each([
  ['default', profiles, 'agents.defaultTag agents.sectionProfile'],
  ['default', [profile('default', 'Ada')], 'Ada'],
  ['research', profiles, 'Research'],
  ['blank', profiles, 'agents.sectionProfile'],
  ['gone', profiles, 'agents.sectionProfile'],
] as const)('the profile %s is called …', (active, list, label) => {
  expect(managementLabel(list, active, (key) => key)).toBe(label);
});

test.each([
  ['the window has switched', undefined],
  ['a refusal is told', '引擎正忙'],
])('a choice closes the menu at once; %s', async (_, refusal) => {
  // Left unresolved until after the menu has been checked, which proves that closing doesn't wait
  // for the answer.
  const answer = Promise.withResolvers<string | undefined>();
  const onSwitch = vi.fn(() => answer.promise);
  const props = {
    activeProfile: 'default',
    profiles,
    reload: () => {},
    onSwitch,
    onEdit: () => {},
    compact: true,
    managementActions: [],
  };
  render(
    <>
      <ProfileSwitcher {...props} />
      <Toasts closeLabel="Close" />
    </>,
  );
  await userEvent.click(screen.getByRole('button', { name: /Management/ }));
  await userEvent.click(screen.getByRole('menuitem', { name: /Research/ }));
  expect(onSwitch).toHaveBeenCalledWith('research');
  expect(screen.queryByRole('menu')).toBeNull();
  // act lets the state updates that follow the answer finish before the toast is looked for.
  await act(async () => answer.resolve(refusal));
  expect(screen.queryByText('引擎正忙') !== null).toBe(refusal !== undefined);
});
