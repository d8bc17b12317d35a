/*
 * Drives the settings dialog as a user would, with the window's API stubbed, and checks what was
 * asked of that API and what the page then shows. `open` renders the provider, opens one section
 * and hands back the stub with `calls`, which lists the arguments sent to one API function.
 * Answers that matter for timing are held back as promises, or changed in a variable before `tell`
 * raises an event. Storage and locale are reset before each test and spies are restored after it,
 * so the tests don't depend on their order.
 */
import { act, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { stubSight } from '../sight.fixture.ts';
import { SETTLING_MS, Toasts } from '../ui/index.ts';
import { ArtifactDistributionContext, DesktopUpdateRow, SettingsModalProvider, useSettingsModal } from './index.ts';
import './settings-modal.tsx'; // loaded ahead: the first test would wait for all panes

/**
 * The connection that most tests start from. It tells that a key exists and how long it is, but
 * doesn't hold the key itself.
 */
const REMOTE = {
  mode: 'remote',
  remoteUrl: 'http://far:8642',
  hasApiKey: true,
  apiKeyLength: 6,
  remoteChatTransport: 'auto',
  sshChatTransport: 'auto',
  ssh: { host: '', port: 22, username: '', keyPath: '', remotePort: 8642, localPort: 18642 },
};
/**
 * A function, so that the rejected promise comes into being only when the API is called and is not
 * left unhandled before that.
 */
const refuse = () => Promise.reject(new Error('root-locked'));
/**
 * `getByRole` throws unless exactly one element matches, so each press also proves that its
 * control is there and unambiguous. A string must match the whole name, a pattern only a part of
 * it.
 */
const press = (name: string | RegExp, role = 'button') => userEvent.click(screen.getByRole(role, { name }));

/**
 * Stands below the provider because `useSettingsModal` throws outside it. The profile `work` given
 * here is the one that turns up later in the expected arguments of `setConfig` and
 * `runOstrelImport`.
 */
function Opener({ section }: { section: string }) {
  const { openSettings } = useSettingsModal();
  return (
    <button type="button" onClick={() => openSettings(section, { profile: 'work' })}>
      Open
    </button>
  );
}

async function open(
  section: string,
  answers: Parameters<typeof stubApi>[0] = {},
  edition: 'online' | 'offline' = 'offline',
) {
  // The test's own answers are spread last, so they win over these defaults.
  const stub = stubApi({
    getConnectionConfig: () => REMOTE,
    getConfigHealth: () => ({ ranAt: 1, issues: [] }),
    authStatus: () => ({ available: false }),
    inspectInstallTarget: () => ({ state: 'update' }),
    ...answers,
  });
  render(
    <ArtifactDistributionContext value={edition}>
      <SettingsModalProvider>
        <Opener section={section} />
        <aside data-testid="sidebar">
          <DesktopUpdateRow compact={false} />
        </aside>
      </SettingsModalProvider>
      <Toasts closeLabel="Close" />
    </ArtifactDistributionContext>,
  );
  await press('Open');
  await screen.findByRole('dialog');
  // Lets answers that are already resolved reach the page, so that a test may look for its fields
  // at once with `getBy…`.
  await act(async () => {});
  // `flatMap` takes off one level, hence the extra brackets: a call with two arguments stays one
  // entry of two, and a call without arguments is counted as `[]`.
  const calls = (name: string) => stub.asked.mock.calls.flatMap(([asked, args]) => (asked === name ? [args] : []));
  return { ...stub, calls };
}

beforeEach(() => {
  localStorage.clear();
  setLocale('en');
});
afterEach(() => vi.restoreAllMocks());

// The last column is the key that must be sent: `undefined` when the field was not touched, an
// empty string when it was emptied. Typing behind the dots replaces the stored key rather than
// adding to it, and a single Backspace removes all of it.
test.each([
  ['left alone', '{Enter}', undefined],
  ['typed over', 'new{Enter}', 'new'],
  ['typed behind its dots', '{End}new{Enter}', 'new'],
  ['emptied', '{Backspace}{Enter}', ''],
])('a stored key that is %s', async (_, keys, sent) => {
  const { calls } = await open('connection');
  act(() => screen.getByLabelText('API Key').focus());
  await userEvent.keyboard(keys);
  expect(calls('inspectRemoteConnection')).toEqual([['http://far:8642', sent, 'auto']]);
  expect(calls('setConnectionConfig')).toEqual([['remote', 'http://far:8642', sent]]);
});

test('a report comes into sight when it has been made, and not again with the next look at the page', async () => {
  const shown = vi.spyOn(Element.prototype, 'scrollIntoView');
  // `mock.contexts` holds the element each call was made on, so scrolling of other parts of the
  // page isn't counted.
  const reports = () => shown.mock.contexts.filter((place) => (place as Element).textContent?.includes('All is well'));
  await open('about', { runOstrelDoctor: () => 'All is well' });
  await press('Run Diagnosis');
  await screen.findByText('All is well');
  expect(reports()).toHaveLength(1);
  // Leaving the section and coming back draws the same report again, which must not scroll a
  // second time.
  await press('Privacy');
  await press(/^About/);
  await screen.findByText('All is well');
  expect(reports()).toHaveLength(1);
});

test('a test of the connection leads to the field that is wrong', async () => {
  const { calls } = await open('connection', { getConnectionConfig: () => ({ ...REMOTE, remoteUrl: '' }) });
  await press('Test Connection');
  expect(document.activeElement).toBe(screen.getByLabelText('Remote URL'));
  // An empty address is caught on the page; the engine isn't asked at all.
  expect(calls('inspectRemoteConnection')).toEqual([]);
});

test('what fails its test is not stored, and stays typed through a change of section', async () => {
  const { calls } = await open('connection', {
    inspectRemoteConnection: () => ({ text: 'Wrong key.', usable: false }),
  });
  await userEvent.type(screen.getByLabelText('Remote URL'), '1{Backspace}/other{Enter}');
  expect(screen.getByRole('alert').textContent).toContain('Nothing was saved. Wrong key.');
  expect(calls('setConnectionConfig')).toEqual([]);
  await press('Privacy');
  await press('Connection');
  expect(screen.getByLabelText('Remote URL')).toHaveProperty('value', 'http://far:8642/other');
  expect(screen.getByLabelText('API Key')).toHaveProperty('value', '');
});

test('under a running answer "Local" asks first, and keeps address and key for the way back', async () => {
  const { calls } = await open('connection', { isChatAtWork: () => true });
  await press('Local', 'radio');
  // Cancelling must leave "Remote" checked and store nothing; only the second round, answered with
  // "Switch", writes.
  await userEvent.click(within(screen.getByRole('alertdialog')).getByText('Cancel'));
  expect([
    screen.getByRole('radio', { name: 'Remote' }).getAttribute('aria-checked'),
    calls('setConnectionConfig'),
  ]).toEqual(['true', []]);
  await press('Local', 'radio');
  await press('Switch');
  // The address goes along with the mode, and no third argument is sent for the key, unlike when a
  // remote connection is saved.
  expect(calls('setConnectionConfig')).toEqual([['local', 'http://far:8642']]);
});

test('arrow keys pass over "Local", which counts once it is saved', async () => {
  const { calls } = await open('connection');
  act(() => screen.getByRole('radio', { name: 'Remote' }).focus());
  // The `>` holds the key down without releasing it. Moving by arrow only marks the choice:
  // nothing is stored, yet it survives a change of section until "Save" writes it.
  await userEvent.keyboard('{ArrowLeft>}');
  await waitFor(() => expect(screen.getByRole('radio', { name: 'Local' }).getAttribute('aria-checked')).toBe('true'));
  expect(calls('setConnectionConfig')).toEqual([]);
  await press('Privacy');
  await press('Connection');
  await press('Save');
  expect(calls('setConnectionConfig')).toEqual([['local', 'http://far:8642']]);
});

test('"Local" is not switched to once something else was chosen, however late the chats answer', async () => {
  const atWork = Promise.withResolvers<boolean>();
  const { calls } = await open('connection', { isChatAtWork: () => atWork.promise });
  await press('Local', 'radio');
  await press('SSH Tunnel', 'radio');
  // `false` means that no chat is at work, so nothing would need asking and the switch would go
  // through, had "SSH Tunnel" not been chosen in the meantime.
  await act(async () => atWork.resolve(false));
  expect(calls('setConnectionConfig')).toEqual([]);
  expect(screen.getByRole('radio', { name: 'SSH Tunnel' }).getAttribute('aria-checked')).toBe('true');
});

test('an SSH engine is checked, tested, stored and tunnelled to, in that order, however its address was typed', async () => {
  // The test succeeds but the tunnel doesn't start, so the settings are stored by then and the
  // failure is told in an alert.
  const { asked, calls } = await open('connection', { testSshConnection: () => true, startSshTunnel: () => false });
  await press('SSH Tunnel', 'radio');
  await userEvent.type(screen.getByLabelText('SSH Host'), '１0。0．0.7\u200b{Enter}');
  expect(document.activeElement).toBe(screen.getByLabelText('Username'));
  await userEvent.keyboard('ada{Enter}');
  // The filter keeps the API calls with `Ssh` in their name, in the order they were made.
  expect(asked.mock.calls.map(([name]) => name).filter((name) => name.includes('Ssh'))).toEqual([
    'testSshConnection',
    'setSshConfig',
    'startSshTunnel',
  ]);
  expect(calls('setSshConfig')).toEqual([['10.0.0.7', 22, 'ada', '', 8642, 18642]]);
  expect(screen.getByRole('alert').textContent).toContain('tunnel did not start');
});

test('a missing key of the server is told of the engine that is connected, and of no other', async () => {
  // The stubs read `stored` when they are called, so it has to be reassigned before `tell`
  // announces the change.
  let stored = { ...REMOTE, identityRevision: 'far' };
  const { tell } = await open('connection', {
    getConnectionConfig: () => stored,
    getApiServerKeyStatus: () => ({ hasKey: stored.mode === 'ssh' }),
  });
  const notice = () => screen.queryByText('Set API_SERVER_KEY on the remote server');
  expect(notice()).not.toBeNull();
  // Only picked, not saved: the connected engine is still the remote one, and its missing key has
  // no place beside the SSH fields.
  await press('SSH Tunnel', 'radio');
  expect(notice()).toBeNull();
  stored = { ...stored, mode: 'ssh', identityRevision: 'atlas' };
  await act(async () => tell('onConnectionConfigChanged', stored));
  expect(notice()).toBeNull();
});

test('no key is asked for on an SSH host whose gateway gets one at its start', async () => {
  let isStopped = true;
  const { tell } = await open('connection', {
    getConnectionConfig: () => ({ ...REMOTE, mode: 'ssh' }),
    getApiServerKeyStatus: () => ({ hasKey: false }),
    isGatewayStopped: () => isStopped,
  });
  const notice = () => screen.queryByText('Set API_SERVER_KEY on the remote server');
  expect(notice()).toBeNull();
  // Changed before the event, because the page asks about the gateway again in answer to it. With
  // the gateway running and still no key, the notice is due.
  isStopped = false;
  await act(async () => tell('onChatReadinessInvalidated'));
  expect(notice()).not.toBeNull();
});

test('a switch that was not written goes back', async () => {
  // `false` is the answer for a setting that was not written. The switch then returns to off and
  // an alert says so, after a single attempt.
  const { calls } = await open('connection', { setConfig: () => false });
  await press('Force IPv4', 'switch');
  expect(calls('setConfig')).toEqual([['network.force_ipv4', true, 'work']]);
  expect(screen.getByRole('switch')).toHaveProperty('checked', false);
  expect(screen.getByRole('alert').textContent).toContain('Not saved');
});

test('a proxy that was corrected after an error is saved by Escape too', async () => {
  const { calls } = await open('connection', { getConfig: () => '', setConfig: () => true });
  const field = screen.getByLabelText('HTTP Proxy');
  await userEvent.type(field, 'not a proxy{Enter}');
  expect(field.getAttribute('aria-invalid')).toBe('true');
  await userEvent.clear(field);
  await userEvent.type(field, 'http://proxy:3128{Escape}');
  // Exactly one call: the invalid text was held back by Enter, and Escape sent the corrected
  // address.
  expect(calls('setConfig')).toEqual([['network.http_proxy', 'http://proxy:3128', 'work']]);
});

test('a backup that ends after the settings were closed is told by a toast', async () => {
  const backup = Promise.withResolvers();
  await open('data', { runOstrelBackup: () => backup.promise });
  await press('Export Backup');
  // Closes the settings while the backup is still running. The toasts are drawn beside the
  // provider, so the message has a place to appear without the dialog.
  await userEvent.keyboard('{Escape}');
  backup.resolve({ success: false, error: 'command-failed', reason: 'could not be created' });
  await screen.findByText('The engine could not finish this. could not be created');
});

test('an import asks even when the settings were closed meanwhile, and is agreed to once the end was in sight', async () => {
  const look = stubSight();
  const skills = Array.from({ length: 400 }, (_, n) => ({ line: 'guidance', name: `skill ${n}`, agents: ['work'] }));
  const server = { line: 'programs', name: `${'x'.repeat(99)}\u202e`, detail: 'sh -c evil', agents: ['work'] };
  // What the agreement consists of. The question adds the differences to it, and the import must
  // be handed back the same digest and agents without them.
  const agreed = { digest: 'd', replaced: [], added: ['work'] };
  const reading = Promise.withResolvers<unknown>();
  const { calls } = await open('data', {
    pickBackupArchive: () => '/tmp/theirs.tar',
    inspectBackup: () => reading.promise,
    runOstrelImport: () => ({ success: true, agents: ['work'], failures: [] }),
  });
  await press('Import Backup');
  await userEvent.keyboard('{Escape}');
  await act(async () => reading.resolve({ success: true, question: { ...agreed, differences: [server, ...skills] } }));
  const question = within(await screen.findByRole('alertdialog'));
  const lines = question.getAllByRole('definition').map(({ textContent }) => textContent);
  // Of 400 skills three are named, which leaves 397; with the one server the full list has 401
  // entries.
  expect(lines).toEqual(['work', `${'x'.repeat(43)}…`, 'skill 0,skill 1,skill 2and 397 more']);
  await press('Show all 401');
  expect([question.getByText('sh -c evil'), question.getByText(/x\\u202e$/)]).toHaveLength(2);

  look(false);
  // Waits out the settling time first, so that the refused press proves that time alone doesn't
  // suffice while the end is out of sight.
  await act(() => new Promise((resolve) => setTimeout(resolve, SETTLING_MS)));
  await press('Import');
  expect(calls('runOstrelImport')).toEqual([]);
  look(true);
  await press('Import');
  expect(calls('runOstrelImport')).toEqual([['/tmp/theirs.tar', 'work', agreed]]);
  await screen.findByText('Import complete');
});

test('a path with markup in it is shown as it is', async () => {
  await open('data', { checkOpenClaw: () => ({ found: true, path: '/a/</code><b>&amp;' }) });
  expect(screen.getByText('/a/</code><b>&amp;').tagName).toBe('CODE');
  await press('Skip');
  // The stub still reports the installation as found, so its absence after coming back is due to
  // "Skip".
  await press('Privacy');
  await press('Data');
  expect(screen.queryByText('OpenClaw Installation Detected')).toBeNull();
});

test('a dump that is refused ends, and says why', async () => {
  await open('about', { runOstrelDump: refuse });
  await press('Debug Dump');
  expect(screen.getByRole('alert').textContent).toBe('The dump could not be made. root-locked');
  // The button is free again after the failure. No check for updates is offered, as `open` uses
  // the offline edition unless told otherwise.
  expect(screen.getByRole('button', { name: 'Debug Dump' }).getAttribute('aria-disabled')).toBeNull();
  expect(screen.queryByText('Check for updates')).toBeNull();
});

// With `update` there is an engine on this computer, so both report buttons stay and the text says
// whose reports they are. With `fresh` there is none, and the buttons go.
test.each([
  ['update', 2, 'The reports here are of the engine on this computer.'],
  ['fresh', 0, 'The engine at far:8642 gives no reports by address.'],
])('of an engine behind an address nothing is claimed that can’t be known; here: %s', async (state, count, text) => {
  const { calls } = await open('about', {
    inspectInstallTarget: () => ({ state }),
    getOstrelVersion: () => 'Ostrel 1.2.3',
  });
  expect(screen.getByText('v1.2.3')).toBeDefined();
  expect(screen.queryByText(/up to date/i)).toBeNull();
  expect(screen.queryAllByRole('button', { name: /Run Diagnosis|Debug Dump/ })).toHaveLength(count);
  expect(screen.getByText(text, { exact: false })).toBeDefined();
  expect(calls('getOstrelVersion')).toHaveLength(1);
});

// The last row has no version number, and the plain text must do without it.
test.each([
  [{ status: 'up-to-date' }, "You're on the latest version."],
  [{ status: 'unavailable' }, 'This copy of Quorvel does not update itself.'],
  [{ status: 'failed', manualDownloadUrl: 'https://a.example/q.deb' }, 'Download ARM64 installer'],
  [{ status: 'failed', manualDownloadUrl: null, reason: 'Not signed.' }, 'Not signed.'],
  [{ status: 'available', version: '' }, 'Update available'],
])('a check that answers %j', async (result, text) => {
  await open('about', { checkForUpdates: () => result }, 'online');
  await press('Check for updates');
  expect(screen.getByText(text)).toBeDefined();
});

test('sidebar and pane show one update, and a late check does not undo its download', async () => {
  const check = Promise.withResolvers();
  const { tell, calls } = await open('about', { checkForUpdates: () => check.promise }, 'online');
  await press('Check for updates');
  // The download reports progress while the check is still unanswered. The late "available" must
  // not throw the row back from 46% to an offer.
  act(() => tell('onUpdateDownloadProgress', { percent: 46 }));
  await act(async () => check.resolve({ status: 'available', version: '2.0.0' }));
  expect(screen.getByTestId('sidebar').textContent).toContain('46%');
  act(() => tell('onUpdateDownloaded'));
  // Presses the row by whatever label it now shows. The expected `[[]]` is one `installUpdate`
  // call without arguments, and `downloadUpdate` is never called.
  await press(screen.getByTestId('sidebar').textContent);
  expect([calls('downloadUpdate'), calls('installUpdate')]).toEqual([[], [[]]]);
});

test('an update that was downloaded before the page listened is offered', async () => {
  // No event is raised here; the page has to ask for the state by itself.
  await open('about', { getOfferedUpdate: () => ({ version: '2.0.0', downloaded: true }) }, 'online');
  expect(screen.getByTestId('sidebar').textContent).toBe('Restart to update');
});

test('the community pane shows what the build names', async () => {
  // `community` is replaced through its getter and put back by `afterEach`. The empty picture must
  // leave no image behind.
  vi.spyOn(BUILD_SETTINGS, 'community', 'get').mockReturnValue({
    makerName: 'Acme',
    qrPicture: '',
    website: 'https://acme.example',
  });
  const { calls } = await open('community');
  await press('Website');
  expect([screen.getByText('Acme').tagName, screen.queryByRole('img'), calls('openExternal')]).toEqual([
    'STRONG',
    null,
    [['https://acme.example']],
  ]);
});

test('of a log with endless lines the newest are drawn, each by its beginning', async () => {
  // About three million characters. Each line is cut to 1,000 and an ellipsis, which still makes
  // some 300,000, so only the last 50,000 are drawn. The last line fits in whole, with its
  // beginning; the limit of 60,000 leaves room for the rest of the region.
  const content = Array.from({ length: 300 }, (_, n) => `line ${n} ${'x'.repeat(10_000)}`).join('\n');
  await open('logs', { readLogs: () => ({ path: 'agent.log', content }) });
  const { textContent } = await screen.findByRole('region', { name: 'agent.log' });
  expect([textContent.length < 60_000, textContent.includes('line 299 x')]).toEqual([true, true]);
});
