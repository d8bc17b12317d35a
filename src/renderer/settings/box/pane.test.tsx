/*
 * Tests the whole box pane against a stubbed API, through what a user sees and clicks. Each test
 * opens the pane with one status; some then replace main.status and wait for the pane to show the
 * new one. The cases cover late answers, a hidden window, the outcome of a search and a profile
 * that isn't active. The expected words are the English ones, so the locale is set before each
 * test.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BoxStatus, PresentationResult } from '../../../shared/boxes/status.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { type SettingsData, SettingsDataContext } from '../settings-data.ts';
import { BoxPane } from './pane.tsx';

const ADDRESS = '10.0.0.2';

/**
 * Two boxes made here share their address and notice ids and differ in serial number, which also
 * forms the site name, the titles and the context. Mixing up their notices would therefore show.
 * Fields in "more" win over the defaults.
 */
function connectedTo(serialNumber: string, more: Partial<BoxStatus> = {}): BoxStatus {
  const feature = { state: 'configured' } as const;
  const snapshot = {
    box: { address: ADDRESS, serialNumber, siteName: serialNumber, siteLocation: null, consoleVersion: '2' },
    models: [],
    features: { models: feature, video: feature, knowledgeBase: feature, skills: feature },
    skillCount: 0,
    skills: [],
    notices: ['one', 'two'].map((id) => ({ id, title: `${serialNumber} ${id}`, body: 'Text', publishedAt: 'soon' })),
    client: { latestVersion: null, downloadUrl: null, currentVersion: '1', updateAvailable: null },
  };
  return { phase: 'ready', profile: 'default', needsAddress: false, contextId: `1:${serialNumber}`, snapshot, ...more };
}

function openPane(status: BoxStatus) {
  // The stub reads main.status at each call, so assigning a new one is enough to change the box.
  // The promise for "mark-read" stays open until a test resolves it.
  const main = { status, marked: Promise.withResolvers<PresentationResult>() };
  const { asked } = stubApi({
    getIntranetStatus: () => main.status,
    intranetPresentation: (action: string) =>
      ({
        unread: { ok: true, unreadNoticeIds: ['one', 'two'] },
        'mark-read': main.marked.promise,
        'take-withdrawal': { ok: true, withdrawal: main.status.withdrawal },
      })[action],
    // Takes over the profile as the real switch would, so the next status read names it as the
    // active one.
    setActiveProfile(profile: string) {
      main.status = { ...main.status, profile };
      return true;
    },
  });
  render(
    <SettingsDataContext value={{ profile: 'default', openSeq: 1 } as SettingsData}>
      <BoxPane />
    </SettingsDataContext>,
  );
  // Picks the recorded calls whose first argument is the action and returns their other arguments:
  // marking "one" read gives [['1:B1', 'one']].
  const calls = (action: string) => asked.mock.calls.flatMap(([, [name, ...rest]]) => (name === action ? [rest] : []));
  return { main, calls };
}

beforeEach(() => setLocale('en'));
afterEach(() => vi.restoreAllMocks());

test("a notice is read only by opening it, and the late answer leaves the next box's notices unread", async () => {
  const { main, calls } = openPane(connectedTo('B1'));
  await userEvent.click(await screen.findByRole('tab', { name: /Notices/ }));
  // Bringing the tab to the front must not mark anything.
  expect(calls('mark-read')).toEqual([]);
  await userEvent.click(await screen.findByRole('button', { name: /B1 one/ }));

  // The box changes while the answer about B1's notice is still open.
  main.status = connectedTo('B2');
  await screen.findByRole('button', { name: /B2 one.*Unread/ });
  // An empty list would clear the marks of B2 if it were applied to the wrong box.
  await act(async () => main.marked.resolve({ ok: true, unreadNoticeIds: [] }));
  expect(screen.getAllByText('Unread')).toHaveLength(2);
  // The opened text is gone too, as the second box's notices start closed.
  expect([calls('mark-read'), screen.queryByText('Text')]).toEqual([[['1:B1', 'one']], null]);
});

test('a withdrawal is taken only while the window can be seen, and goes with its box', async () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const items = [{ kind: 'mcp' as const, name: 'kb' }];
  const withdrawal = { id: 'w1', contextId: '1:B1', serialNumber: 'B1', items };
  const { main, calls } = openPane(connectedTo('B1', { withdrawal }));
  // Lets the pending effects and promises finish, so that the missing call below proves something.
  await act(async () => {});
  expect(calls('take-withdrawal')).toEqual([]);

  hidden.mockReturnValue(false);
  // A change of the mocked property fires no event of its own.
  document.dispatchEvent(new Event('visibilitychange'));
  await screen.findByText(/has withdrawn: tool kb/);
  // The notice wasn't dismissed, so it can only go because the context changed.
  main.status = connectedTo('B2');
  await screen.findAllByText('B2');
  expect([calls('take-withdrawal'), screen.queryByText(/has withdrawn/)]).toEqual([[['1:B1', 'w1']], null]);
});

test.each([
  ['in its place', {}, '· Connected'],
  ['gone', { connectionError: 'unreachable' as const }, '· Not connected'],
  ['elsewhere', { address: '10.0.0.3', addresses: ['10.0.0.3'] }, '· Not connected'],
])('after a search that found the box %s', async (_, found, words) => {
  const about = { siteName: null, ipMode: 'dhcp', hardwareModel: null, consoleVersion: '2', state: 'ready' } as const;
  const row = { ...about, serialNumber: 'B1', address: ADDRESS, addresses: [ADDRESS], ...found };
  openPane(connectedTo('B1', { discoveredBoxes: [row] }));
  expect((await screen.findByRole('region', { name: 'Appliance overview' })).textContent).toContain(words);
});

test('who shows another profile than the engine’s active one makes it that from here', async () => {
  openPane(connectedTo('B1', { profile: 'research' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Switch profile' }));
  // The banner goes once a status read reports the profile that the stub has taken over.
  await vi.waitFor(() => expect(screen.queryByText(/Switch to this work environment/)).toBeNull());
});
