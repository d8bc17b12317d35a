import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { managementLabel, ProfileSwitcher } from './profile-switcher.tsx';

const profile = (id: string, name = id) =>
  ({ id, name, isDefault: id === 'default', isActive: false, skillCount: 1, gatewayRunning: false }) as ProfileSummary;
const profiles = [profile('default'), profile('research', 'Research'), profile('blank', '  ')];

beforeEach(() => void setLocale('en'));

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
  ['the engine stays with its profile', () => false, /could not|couldn’t|failed/i],
  ['the request fails', () => Promise.reject(new Error('引擎正忙')), /^引擎正忙$/],
  [
    'the request is refused with a code',
    () => Promise.reject(new Error("Error invoking remote method 'set-active-profile': root-locked")),
    /^Could not switch profiles$/,
  ],
])('%s: the menu says so, and nothing is switched', async (_, setActiveProfile, reason) => {
  const onSwitch = vi.fn();
  stubApi({ setActiveProfile });
  const props = {
    activeProfile: 'default',
    profiles,
    reload: () => {},
    onSwitch,
    onEdit: () => {},
    compact: false,
    managementActions: [],
  };
  render(<ProfileSwitcher {...props} />);
  await userEvent.click(screen.getByRole('button'));
  await userEvent.click(screen.getByRole('menuitem', { name: /Research/ }));
  expect((await screen.findByRole('alert')).textContent).toMatch(reason);
  expect(onSwitch).not.toHaveBeenCalled();
  await act(async () => {});
});

test('a switch closes the menu and tells the window', async () => {
  const onSwitch = vi.fn();
  stubApi({ setActiveProfile: () => true });
  const props = {
    activeProfile: 'default',
    profiles,
    reload: () => {},
    onSwitch,
    onEdit: () => {},
    compact: true,
    managementActions: [],
  };
  render(<ProfileSwitcher {...props} />);
  await userEvent.click(screen.getByRole('button'));
  await userEvent.click(screen.getByRole('menuitem', { name: /Research/ }));
  expect(onSwitch).toHaveBeenCalledWith('research');
  expect(screen.queryByRole('menu')).toBeNull();
});
