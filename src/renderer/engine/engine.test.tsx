/*
 * Tests the engine's hooks, wording and repair checks against a stubbed API. Each test hands
 * `stubApi` the answers it needs, and `tell` raises an event by the name of the method that
 * subscribes to it. Answers held open as promises let a test choose whether the event or the
 * answer comes first. Events and answers go through `act`, so that state and effects have settled
 * before a result is read.
 */
import { act, render, renderHook, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { translate } from '../../shared/i18n/index.ts';
import { stubApi } from '../api.fixture.ts';
import { confirmLocalBackendRecovery, confirmLocalBackendRepair } from './recovery.ts';
import { BackendSelfCheckSummary } from './self-check-summary.tsx';
import { backendUpdateFailure } from './update-words.ts';
import { useBackendSelfCheck, useRenewedSelfCheck } from './use-self-check.ts';
import { useBackendUpdateStatus, useUpdateHoldsChats } from './use-update-status.ts';

test('an event wins over an answer that was asked for before it', async () => {
  const late = Promise.withResolvers<unknown>();
  const { tell } = stubApi({ getBackendSelfCheck: () => late.promise, getBackendUpdateStatus: () => late.promise });
  const { result } = renderHook(() => [useBackendSelfCheck()?.state, useBackendUpdateStatus().backendUpdate?.state]);
  // Both hooks began to read when they were mounted, and those reads are still open here. The
  // events come first: one hook forgets its read, the other raises its counter from 0 to 1, so
  // "running" is dropped as older news. Resolving before `tell` would test nothing of this.
  await act(async () => {
    tell('onBackendSelfCheckChanged', { state: 'complete' });
    tell('onBackendUpdate', { state: 'error' });
    late.resolve({ state: 'running' });
  });
  expect(result.current).toEqual(['complete', 'error']);
});

test('a check that a change of the login made forgotten is made anew, and called missing only when that fails', async () => {
  const check = Promise.withResolvers<boolean>();
  const { tell, asked } = stubApi({ getBackendSelfCheck: () => null, verifyInstall: () => check.promise });
  const { result } = renderHook(() => useRenewedSelfCheck(true));
  // Lets the null arrive. Only then does the check count as missing and `verifyInstall` get asked;
  // while that is open the hook says undefined, not null.
  await act(async () => {});
  expect([asked.mock.calls.map(([name]) => name), result.current]).toEqual([
    ['getBackendSelfCheck', 'verifyInstall'],
    undefined,
  ]);
  // Whatever the answer, true or false, it ends the wait. No event has brought a record, so the
  // null shows.
  await act(async () => check.resolve(false));
  expect(result.current).toBe(null);
  await act(async () => tell('onBackendSelfCheckChanged', { state: 'complete' }));
  expect(result.current).toEqual({ state: 'complete' });
});

test('an update holds chats back for five minutes at most', async () => {
  const { tell } = stubApi({});
  const { result } = renderHook(useUpdateHoldsChats);
  await act(async () => tell('onBackendUpdate', { state: 'running', startedAt: Date.now() }));
  expect(result.current).toBe(true);
  // 360,000 ms ago is past the limit of 300,000, so what is left, −60,000, is raised to 0. The
  // hold still ends through a timer and not while rendering, which is why a few real milliseconds
  // must pass before the result is read.
  await act(async () => tell('onBackendUpdate', { state: 'running', startedAt: Date.now() - 360_000 }));
  await act(() => new Promise((resolve) => setTimeout(resolve, 5)));
  expect(result.current).toBe(false);
});

test.each([
  [{ state: 'blocked', blockReason: 'attempts-exhausted', attempts: 2 }, '已记录 2 次尝试 · 未获得具体原因'],
  [{ state: 'error', error: 'disk-full' }, '磁盘空间已满。请清理出一些空间后重试。'],
] as const)('%o is told in words', (status, detail) => {
  // Neither status has a diagnostic, so the cause comes from `error`, or is called unknown without
  // one. The count of attempts goes in front only for "attempts-exhausted".
  const told = backendUpdateFailure({ ...status, target: 'v1' }, (key, values) => translate(key, 'zh-CN', values));
  expect(told.detail).toBe(detail);
});

test('each finding is named by its module before its package', () => {
  const issues = [{ category: 'missing_module', module: 'yaml', distribution: 'PyYAML' } as const];
  render(<BackendSelfCheckSummary result={{ state: 'complete', startup: 'failed', issues }} />);
  expect(screen.getByRole('status').textContent).toMatch(/^自检发现 1 项问题组件缺失 · yaml请核对/);
});

// `repairs` is the same as `confirmed` unless given. Only the third row parts them: a recovery
// needs the failing profile to be the active one, a repair compares the engine's path instead.
test.each<[string, object, string, confirmed: boolean, repairs?: boolean]>([
  ['all as it failed', {}, 'local', true],
  ['an engine that verifies meanwhile', { verified: true }, 'local', false],
  ['another profile is the active one, which has the same engine', { activeProfile: 'work' }, 'local', false, true],
  ['an engine elsewhere', {}, 'ssh', false],
])('a missing component and its repair: %s', async (_, changed, mode, confirmed, repairs = confirmed) => {
  const recoveryEvidence = { kind: 'missing_module', profileId: 'default', backendRoot: '/engine' };
  // `changed` is spread last so that a row can override the defaults. `verifyInstall` and
  // `checkInstall` both answer from this one object and can't contradict each other.
  const status = { activeProfile: 'default', verified: false, recoveryEvidence, ...changed };
  stubApi({
    getConnectionConfig: () => ({ mode }),
    verifyInstall: () => status.verified,
    checkInstall: () => status,
    inspectInstallTarget: () => ({ repoPath: '/engine' }),
  });
  const failure = { profileId: 'default', actualStartupFailure: true };
  expect(await confirmLocalBackendRecovery(failure)).toBe(confirmed);
  expect(await confirmLocalBackendRepair(failure, '/engine')).toBe(repairs);
});
