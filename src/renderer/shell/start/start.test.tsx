/*
 * Tests the start at two levels, with `stubApi` answering for the main process. The first group
 * calls `checkInstallation` directly and looks at the screen it names. The second renders the
 * whole `App` under fake timers, presses buttons by their English names and sends events through
 * `tell`. The tables at the end check the words for failures and durations.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { RUN_FAILURES } from '../../../shared/engine/update.ts';
import { loadLocale } from '../../../shared/i18n/index.ts';
import { readKey } from '../../../shared/i18n/translate.ts';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { nameInQuitQuestion } from '../../quitting/index.ts';
import { raise } from '../../window-events.ts';
import AccountRecovery from './account-recovery.tsx';
import App from './app.tsx';
import { checkInstallation } from './install-check.ts';
import { installFailure } from './install-failure.ts';
import { duration } from './install-steps.tsx';

// Stands in for the whole main screen, so finding its text proves only that the start led there.
vi.mock('../layout/layout.tsx', () => ({ default: () => <p>Main screen</p> }));

/**
 * A function, so that each rejection is made when it is asked for and has someone to catch it.
 */
const refuse = () => Promise.reject(new Error('not-available'));
/**
 * Offline, because an online engine without a key leads to the setup instead.
 */
const installed = { installed: true, distribution: 'offline' };
const remote = { mode: 'remote', remoteUrl: 'https://atlas.example' };

describe('where a start leads', () => {
  // The last entry is the key of the error shown along with the screen; `undefined` means that
  // there must be none.
  const starts: [start: string, answers: Parameters<typeof stubApi>[0], screen: string, error?: string][] = [
    ['an engine', { checkInstall: () => installed }, 'main', undefined],
    [
      'an online engine without a key',
      { checkInstall: () => ({ ...installed, distribution: 'online' }) },
      'setup',
      undefined,
    ],
    ['no engine', { checkInstall: () => ({ installed: false, distribution: 'offline' }) }, 'welcome', undefined],
    [
      'a damaged engine',
      { checkInstall: () => ({ installed: false, programIncomplete: true, distribution: 'offline' }) },
      'welcome',
      'settings.backendSelfCheck.programMissing',
    ],
    [
      'a build that can’t be told',
      { checkInstall: () => ({ installed: true, distribution: 'new' }) },
      'welcome',
      undefined,
    ],
    ['no answer', { checkInstall: refuse }, 'welcome', undefined],
    [
      'settings that can’t be read',
      { checkInstall: () => installed, getConnectionConfig: refuse },
      'welcome',
      undefined,
    ],
    [
      'a remote that answers',
      { checkInstall: refuse, getConnectionConfig: () => remote, testRemoteConnection: async () => true },
      'main',
      undefined,
    ],
    [
      'a remote that is away',
      { checkInstall: () => installed, getConnectionConfig: () => remote, testRemoteConnection: async () => false },
      'welcome',
      'common.startup.remoteUnreachable',
    ],
    [
      'settings that only another user may read',
      { getConnectionConfig: () => Promise.reject(new Error('EACCES: permission denied')) },
      'welcome',
      'health.unreadable',
    ],
    [
      'a tunnel that fails',
      {
        checkInstall: refuse,
        // Unlike a remote that doesn't answer, a tunnel that fails doesn't hold the user on the
        // welcome screen.
        getConnectionConfig: () => ({ mode: 'ssh', ssh: { host: 'a' } }),
        startSshTunnel: refuse,
      },
      'main',
      undefined,
    ],
  ];
  test.each(starts)('%s', async (_, answers, screenName, error) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // The row's answers come last, so they override the local connection assumed for the others.
    const { api } = stubApi({ getConnectionConfig: () => ({ mode: 'local' }), ...answers });
    const check = await checkInstallation(api, () => {});
    expect([check.screen, check.error?.key]).toEqual([screenName, error]);
  });

  test('a root that is locked for a moment is asked again', async () => {
    // Set before the check begins, so that its wait for the next try runs on the fake clock.
    vi.useFakeTimers();
    // The code stands at the end of a longer message, as Electron words a rejected `invoke`, and
    // has to be found in it.
    const locked = () => Promise.reject(new Error("Error invoking remote method 'check-install': root-locked"));
    // Refuses the first call only; each later one gets `installed`.
    const answer = vi.fn<() => unknown>(() => installed).mockImplementationOnce(locked);
    const { api } = stubApi({ checkInstall: answer, getConnectionConfig: () => ({ mode: 'local' }) });
    const check = checkInstallation(api, () => {});
    // The clock doesn't move after this. If the second try came later than 500 ms, the `await`
    // below would hang until the test times out.
    await vi.advanceTimersByTimeAsync(500);
    expect((await check).screen).toBe('main');
  });

  test('answers that aren’t needed hold nobody up', async () => {
    vi.useFakeTimers();
    // Never settles, so a check that waited for one of these answers would not end.
    const never = () => new Promise(() => {});
    const { api } = stubApi({
      checkInstall: () => installed,
      getConnectionConfig: () => ({ mode: 'local' }),
      getConfigHealth: never,
      gatewayStatus: never,
    });
    const check = checkInstallation(api, () => {});
    await vi.advanceTimersByTimeAsync(800);
    expect((await check).screen).toBe('main');
  });
});

describe('the normal window', () => {
  // Moves the clock inside `act`, so that timers, the promises they settle and the renders that
  // follow are done before the next line.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  // `getByRole` throws if there is no such button or more than one, so each press is also a check.
  const press = (name: string) => act(async () => screen.getByRole('button', { name }).click());

  beforeEach(() => {
    vi.useFakeTimers();
    setLocale('en');
  });

  test('the splash stands for three seconds, then comes the main screen', async () => {
    const { asked, tell } = stubApi({ checkInstall: () => installed, getConnectionConfig: () => ({ mode: 'local' }) });
    const { container } = render(<App />);
    // 2900 ms is just short of the three seconds; the 200 ms further down pass them.
    await pass(2900);
    expect(container.querySelector('.splash')).not.toBeNull();
    expect(screen.getByText('Main screen')).toBeDefined(); // Behind it, all is ready.
    // Sent while the splash still covers the window, so it has to be kept until it can be shown.
    await act(async () => tell('onAnnouncement', { id: '1', text: 'Maintenance tonight', level: 'warning' }));
    expect(screen.queryByText('Maintenance tonight')).toBeNull();
    await pass(200);
    expect(container.querySelector('.splash')).toBeNull();
    expect(screen.getByText('Maintenance tonight')).toBeDefined(); // It is sent once, whatever the window shows then.
    expect(asked).toHaveBeenCalledWith('verifyInstall', [false]);
  });

  test('the window asks about what it would lose also under the sign-in gate', async () => {
    // What `nameInQuitQuestion` returns takes the entry out again; left in, it would show up in
    // later tests.
    onTestFinished(nameInQuitQuestion(() => ({ text: 'Half a thought' })));
    stubApi({
      checkInstall: () => ({ ...installed, distribution: 'online', hasApiKey: true }),
      getConnectionConfig: () => ({ mode: 'local' }),
      loginGateStatus: () => ({ show: true }),
    });
    render(<App />);
    await pass(3000);
    // Throws if the field isn't there, which makes sure that the gate is really up.
    screen.getByLabelText('Phone number');
    // Cancelable, as a real one is, so that `preventDefault` has an effect. `void` drops the
    // boolean that `dispatchEvent` returns.
    await act(async () => void dispatchEvent(new Event('beforeunload', { cancelable: true })));
    screen.getByText('Half a thought');
    await press('Cancel');
  });

  test('an installation that fails says why, keeps its log, and can be tried again', async () => {
    // Read anew at each check, so that changing it later stands for an engine that has been
    // installed meanwhile.
    let engine = { installed: false, distribution: 'offline' };
    // Held back by hand, to look at the screen before the folder has been inspected.
    const target = Promise.withResolvers<unknown>();
    // One for each attempt: the first will fail, the second succeed.
    const runs = [Promise.withResolvers<unknown>(), Promise.withResolvers<unknown>()];
    let run = 0;
    const { tell } = stubApi({
      checkInstall: () => engine,
      getConnectionConfig: () => ({ mode: 'local' }),
      inspectInstallTarget: () => target.promise,
      startInstall: () => runs[run++]?.promise,
    });
    render(<App />);
    await pass(3000);
    await press('Get started');
    expect(screen.queryByRole('button', { name: 'Install Quorvel' })).toBeNull(); // The texts would still push it away.
    // The state picks the sentence on what becomes of the folder: `replace` says that the old one
    // is kept.
    await act(async () => target.resolve({ repoPath: '/home/ada/engine', state: 'replace' }));
    expect(screen.getByText('/home/ada/engine')).toBeDefined();
    expect(screen.getByText(/next to it, not deleted/)).toBeDefined();
    await press('Install Quorvel');

    const report = { step: 3, totalSteps: 7, title: '', detail: 'copying', log: 'one\nError: disk is full\n' };
    await act(async () => tell('onInstallProgress', report));
    // A report with step 0 brings its notice and log but doesn't move the list: the third step is
    // still the present one below.
    await act(async () => tell('onInstallProgress', { ...report, step: 0, notice: 'log-incomplete', log: 'two\n' }));
    expect(screen.getByText('Copy and check them').closest('[aria-current="step"]')?.textContent).toContain('copying');
    expect(screen.getByText('Installation log incomplete')).toBeDefined();

    await act(async () => runs[0]?.resolve({ success: false, error: 'installer-failed' }));
    expect(screen.getByRole('alert').textContent).toContain('The engine was not installed.');
    // The failure screen takes the focus to its heading, so that it is read out.
    expect(document.activeElement?.tagName).toBe('H1');
    // Taken from the log's "Error: disk is full", without the prefix.
    expect(screen.getByText('disk is full')).toBeDefined();
    await press('Show log');
    // Testing Library folds line breaks into spaces, so `.*` reaches from the first report's log
    // to the second's.
    expect(screen.getByText(/^one.*two$/)).toBeDefined();

    await press('Install again');
    await press('Install Quorvel');
    // Has to come before the run resolves, because the start is checked again after it and must
    // find the engine.
    engine = installed;
    await act(async () => runs[1]?.resolve({ success: true }));
    await pass(3000);
    expect(screen.getByText('Main screen')).toBeDefined();
  });

  test.each(['Connect via SSH', 'Connect to remote Quorvel'])(
    'back from "%s", its button has the focus',
    async (name) => {
      stubApi({ checkInstall: () => ({ installed: false, distribution: 'offline' }) });
      render(<App />);
      await pass(3000);
      await press(name);
      await press('Back');
      // The button is looked up anew, as the screen it stands on has been away in between.
      expect(document.activeElement).toBe(screen.getByRole('button', { name }));
    },
  );

  test.each([false, true])(
    'back on this computer a missing engine is offered at once (installed: %s)',
    async (there) => {
      const { tell } = stubApi({
        checkInstall: () => ({ installed: there, distribution: 'offline', activeProfile: 'default' }),
        // A remote that answers leads to the main screen even where no local engine is installed.
        getConnectionConfig: () => remote,
        testRemoteConnection: () => true,
      });
      render(<App />);
      await pass(3000);
      await act(async () => tell('onConnectionConfigChanged', { mode: 'local' }));
      expect(screen.queryAllByRole('button', { name: 'Reinstall' })).toHaveLength(there ? 0 : 1);
      expect(screen.queryAllByText('The engine is not installed')).toHaveLength(there ? 0 : 1);
      // Going back to the remote withdraws the offer, since the local engine isn't needed there.
      await act(async () => tell('onConnectionConfigChanged', remote));
      expect(screen.queryByRole('button', { name: 'Reinstall' })).toBeNull();

      await act(async () => tell('onConnectionConfigChanged', { mode: 'local' }));
      // An engine that starts for the active profile withdraws it too, without a change of
      // connection.
      await act(async () => void raise('local-engine-started', 'default'));
      expect(screen.queryByRole('button', { name: 'Reinstall' })).toBeNull();
    },
  );

  test('what a remote lacks is said until the connection is changed', async () => {
    const { tell } = stubApi({
      checkInstall: () => ({ installed: false, distribution: 'offline' }),
      testRemoteConnection: () => true,
      inspectRemoteConnection: () => ({ text: 'No key is set.', usable: true }),
      // Connecting itself sends a change, as this stub does. The note has to outlast that one and
      // go with the next.
      setConnectionConfig: () => tell('onConnectionConfigChanged', remote),
    });
    render(<App />);
    await pass(3000);
    await press('Connect to remote Quorvel');
    fireEvent.change(screen.getByLabelText('Server URL'), { target: { value: 'https://atlas.example' } });
    await press('Connect');
    // A whole minute, to show that the note isn't taken away by a timer.
    await pass(60_000);
    screen.getByText('No key is set.');
    await act(async () => tell('onConnectionConfigChanged', remote));
    expect(screen.queryByText('No key is set.')).toBeNull();
  });

  test('the account recovery begins on its heading, and the sign-in behind it in the phone field', async () => {
    stubApi({ dataRootStatus: () => ({ locked: true, kind: 'account' }), authStatus: () => ({ available: true }) });
    render(<AccountRecovery />);
    // Moves no time, but lets the answers that are already there arrive and be drawn.
    await pass(0);
    expect(document.activeElement?.tagName).toBe('H1');
    await press('Verify account identity');
    expect(document.activeElement).toBe(screen.getByLabelText('Phone number'));
    await press('Back to recovery options');
    expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Verify account identity' }));
  });

  test('from a remote that is away the user gets back to this computer', async () => {
    // `setConnectionConfig` below changes it, so the check after the switch reads a local
    // connection.
    let connection: unknown = remote;
    const { asked } = stubApi({
      checkInstall: () => ({ installed: true, distribution: 'online', hasApiKey: true }),
      getManualInstallCommand: () => 'install --by-hand',
      getConnectionConfig: () => connection,
      testRemoteConnection: async () => false,
      setConnectionConfig: () => {
        connection = { mode: 'local' };
      },
    });
    render(<App />);
    await pass(3000);
    expect(screen.getByRole('alert').textContent).toContain('https://atlas.example');
    await press('Copy install command');
    expect(asked).toHaveBeenCalledWith('copyToClipboard', ['install --by-hand']);
    await press('Switch to local');
    await pass(3000);
    expect(screen.getByText('Main screen')).toBeDefined();
    // The remote's address is sent along with the switch to local.
    expect(asked).toHaveBeenCalledWith('setConnectionConfig', ['local', 'https://atlas.example']);
    // The argument is `true` after the switch, where a plain start sends `false`.
    expect(asked).toHaveBeenCalledWith('verifyInstall', [true]);
  });

  test('a remote that was slow to answer at the start is gone on with', async () => {
    // `pop` gives the two refusals first; then the list is empty, and `undefined ?? true` lets the
    // remote answer from the third time on.
    const answers = [false, false];
    stubApi({
      checkInstall: () => installed,
      getConnectionConfig: () => remote,
      testRemoteConnection: async () => answers.pop() ?? true,
    });
    render(<App />);
    await pass(3100);
    expect(screen.getByRole('alert').textContent).toContain('https://atlas.example');
    // Nothing is pressed here: the welcome screen has to ask again by itself and go on once there
    // is an answer.
    await pass(6100);
    expect(screen.queryByRole('alert')).toBeNull();
    expect(screen.getByText('Main screen')).toBeDefined();
  });
});

test.each(['en', 'zh-CN'] as const)('every failure of an installation has words in %s', async (locale) => {
  // Runs over the shared list, so a code added there without words fails here in both languages.
  for (const error of RUN_FAILURES) {
    const { key } = installFailure({ success: false, error }, '').text;
    expect(key).toBe(`install.failures.${error}`);
    // The key is given as the message, so that a failure names the text that is missing.
    expect(readKey(await loadLocale(locale), key), key).toBeTruthy();
  }
});

// 400 ms rounds to 0 seconds and says nothing; 72 seconds split into 1 minute and 12; at 120 the
// seconds are 0 and drop out.
test.each([
  [400, ''],
  [12_000, '12 sec'],
  [72_000, '1 min 12 sec'],
  [120_000, '2 min'],
])('%i ms is told as "%s"', (ms, text) => expect(duration(ms, 'en')).toBe(text));
