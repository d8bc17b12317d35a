/*
 * Builds a launcher and a runtime that fit together in every respect, bends single facts of the
 * two, and expects the name of the first check that fails, or undefined when the pair still holds.
 * Each test goes through `check`, which also writes the interpreter file under the test home. That
 * file has to exist before its path can be resolved, so tests that need the path call `check({})`
 * first.
 */
import { realpathSync, rmSync, symlinkSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { GatewayProcessPair } from '../../processes/index.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { gatewayProcessPairMismatch } from './windows-pair.ts';

const home = useTestHome();

type Changes = Partial<Omit<GatewayProcessPair, 'launcher' | 'runtime'>> & { launcher?: object; runtime?: object };

const interpreter = () => realpathSync(home.path('ostrel-agent/venv/bin/python'));

/**
 * The unchanged numbers chain up: process 10 starts launcher 20 at 200, which starts runtime 30 at
 * 201. Record and anchor keep these values whatever `changes` says, so a changed fact stands
 * against them.
 */
function check(changes: Changes, report?: (row: object) => void) {
  home.write('ostrel-agent/venv/bin/python', '');
  const exe = interpreter();
  const words = ['-m', 'ostrel_cli.main', '--profile', 'work', 'gateway'];
  const node = { home: home.path().toUpperCase(), session: 1, argv: [exe, ...words] };
  // `changes` is spread before the two processes, so a partial launcher or runtime is merged into
  // a full one instead of replacing it.
  const pair = {
    baseExecutable: '/base/python',
    desktopSession: 1,
    ...changes,
    launcher: { ...node, pid: 20, parent: 10, startTime: 200, exe, ...changes.launcher },
    runtime: { ...node, pid: 30, parent: 20, startTime: 201, exe: '/base/python', ...changes.runtime },
  };
  const record = { pid: 30, kind: 'ostrel-gateway' as const, argv: words, start_time: 201, ostrel_home: '' };
  return gatewayProcessPairMismatch('work', record, pair, { pid: 20, parent: 10, startTime: 200 }, report);
}

// The row with start 199 also has a wrong runtime pid, 31 instead of 30: the launcher's start is
// checked earlier and gives the name.
test.each<[string | undefined, Changes]>([
  [undefined, {}],
  ['launcher-parent-mismatch', { launcher: { parent: 11 } }],
  ['launcher-start-mismatch', { launcher: { startTime: 199 }, runtime: { pid: 31 } }],
  ['runtime-parent-mismatch', { runtime: { parent: 21 } }],
  ['runtime-session-mismatch', { runtime: { session: 2 } }],
  ['launcher-exe-mismatch', { launcher: { exe: '/other' } }],
  ['base-executable-invalid', { baseExecutable: '' }],
  ['runtime-root-mismatch', { runtime: { home: '/other' } }],
  ['launcher-argv-mismatch', { launcher: { argv: null } }],
])('a launcher and its child: %s', (cause, changes) => expect(check(changes)).toBe(cause));

test('either may be the interpreter without a console', () => {
  check({});
  const silent = `${interpreter()}w`;
  const argv = [silent, '-m', 'ostrel_cli.main', '--profile', 'work', 'gateway'];
  expect(check({ launcher: { exe: silent, argv }, runtime: { exe: '/base/pythonw', argv } })).toBeUndefined();
  expect(check({ launcher: { exe: silent.replace('venv', 'other') } })).toBe('launcher-exe-mismatch');
});

test('a process tells where its home really lies, though a junction leads there', () => {
  check({});
  const link = `${home.path()}-link`;
  symlinkSync(home.path(), link);
  onTestFinished(() => rmSync(link));
  vi.stubEnv('OSTREL_HOME', link);
  expect(check({ launcher: { home: home.path() }, runtime: { home: home.path() } })).toBeUndefined();
});

test('where a command line differs is told without any of its words', () => {
  const report = vi.fn();
  // Seven words where six are expected: the first six fit, so the difference lies at index 6, the
  // first word too many.
  const argv = ['python', '-m', 'ostrel_cli.main', '--profile', 'work', 'gateway', 'secret'];
  expect(check({ runtime: { argv } }, report)).toBe('runtime-argv-mismatch');
  expect(report.mock.lastCall?.[0]).toMatchObject({
    reason: 'count',
    extraArguments: true,
    firstArgumentDifferenceIndex: 6,
  });
  expect(JSON.stringify(report.mock.calls)).not.toContain('secret');
});
