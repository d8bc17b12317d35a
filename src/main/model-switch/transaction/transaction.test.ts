/*
 * Runs whole model changes through `executeModelRuntimeTransaction` with a saved route held in a
 * variable, and checks which steps ran, what the outcome says and whether the profile is released.
 * `change` is the harness for this: it applies a test's overrides, runs one transaction and folds
 * the outcome into short strings. The last table skips the transaction and puts evidence straight
 * to `runtimeRouteEvidenceFailure`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import { beginProfileRuntimeTransition, isProfileRuntimeTransitioning } from '../../engine-state/index.ts';
import { type DashboardRouteProof, dashboardRouteProofFailure } from '../proof/result.ts';
import type { ModelRuntimeTransactionDeps, ModelRuntimeTransactionInput } from './contract.ts';
import { runtimeRouteEvidenceFailure } from './evidence.ts';
import { executeModelRuntimeTransaction } from './transaction.ts';

const before: ModelConfig = { provider: 'custom', model: 'old', baseUrl: 'http://a/v1' };
const target: ModelConfig = { provider: 'custom', model: 'new', baseUrl: 'http://b/v1' };
/**
 * A mode is filled in because the target names none, and evidence with no live mode would be
 * turned down.
 */
const proof = (live: Partial<ModelConfig> = {}): DashboardRouteProof => ({
  dashboardReady: true,
  modelOptions: { ...target, apiMode: 'chat_completions', ...live },
});
/**
 * The rejected promise is made on the call, not while the table is built, so it never sits there
 * unhandled.
 */
const fails = (message: string) => () => Promise.reject(new Error(message));
type Deps = Partial<ModelRuntimeTransactionDeps>;

async function change(more: Deps = {}, given: Partial<ModelRuntimeTransactionInput> = {}) {
  const input = {
    profile: 'work',
    before,
    target,
    spawnIdentityChanged: true,
    foregroundDeadlineMs: Date.now() + 5000,
    ...given,
  };
  // Stands for the saved file: the default `writeConfig` moves it to the target and `readConfig`
  // returns it. An override that writes nothing leaves it at `before`, which is how the readback
  // mismatch arises.
  let saved = input.before;
  const steps: string[] = [];
  // `push` returns the new length, which is at least 1, so the `&&` goes on to give the result. An
  // override isn't recorded unless it is made with `step` too.
  const step =
    <Result>(name: string, result: Result) =>
    async () =>
      (steps.push(name) && result) as Result;
  const outcome = await executeModelRuntimeTransaction(
    {
      readConfig: () => saved,
      writeConfig() {
        steps.push('write');
        saved = target;
      },
      converge: step('prove', proof()),
      ...more,
    },
    input,
  );
  const { code, stage, configState, runtimeState, recovery } = outcome;
  // The order in `said` is code, stage, config state, runtime state, recovery. The tables below
  // spell out their expectations in that order.
  return { ok: outcome.ok, steps: steps.join(' '), said: [code, stage, configState, runtimeState, recovery].join(' ') };
}

// The tests share the profile `work`, so a transition left open by one would get in the way of the
// next.
afterEach(() => expect(isProfileRuntimeTransitioning('work')).toBe(false));

const SAME = { spawnIdentityChanged: false };

// A route that is already saved gives no steps at all, unless the last change was unfinished: then
// it is proved again, but not written.
test.each<[string, Deps, Partial<ModelRuntimeTransactionInput>, steps: string, code: string]>([
  ['another endpoint', {}, {}, 'write prove', 'ok'],
  ['the model alone', {}, SAME, 'write prove', 'ok'],
  ['the saved route', {}, { ...SAME, before: target }, '', 'unchanged'],
  ['the saved route, never proved', {}, { ...SAME, before: target, unfinished: true }, 'prove', 'ok'],
])('%s', async (_, deps, input, steps, code) => {
  const done = await change(deps, input);
  expect([done.ok, done.steps, done.said.split(' ')[0]]).toEqual([true, steps, code]);
});

// The rows follow the course of a change. Until the target is saved, the state is `old` and the
// runtime `unchanged`; from then on it is `new` and `pending`. Where `converge` rejects, the stage
// is `managed-provision` in the row whose credentials change and `dashboard-ready` in the one
// where they stay.
test.each<[Deps, Partial<ModelRuntimeTransactionInput>, said: string]>([
  [{ canWriteConfig: () => false }, {}, 'config-write-skipped preflight old unchanged none'],
  [{ writeConfig: fails('disk') }, {}, 'config-write-failed config-write old unchanged retry'],
  [{ writeConfig() {} }, SAME, 'config-readback-mismatch readback old unchanged retry'],
  [{ converge: fails('token') }, {}, 'runtime-convergence-failed managed-provision new pending restart-desktop'],
  [{ converge: fails('model-environment-transitioning') }, SAME, 'transition-busy dashboard-ready new pending retry'],
  [
    { converge: async () => proof({ model: 'old' }) },
    {},
    'dashboard-route-mismatch dashboard-route-mismatch new pending retry-dashboard',
  ],
  [
    { converge: async () => dashboardRouteProofFailure('transport', 'x') },
    SAME,
    'x dashboard-transport new pending retry-dashboard',
  ],
  [
    {
      // The identity holds the first time it is asked for and is gone from the second on. The row
      // fails as expected only if the transaction asks again after accepting the evidence.
      converge: async () => ({ ...proof(), runtimeIdentityStillCurrent: vi.fn(() => false).mockReturnValueOnce(true) }),
    },
    SAME,
    'dashboard-managed-owner-mismatch dashboard-session-info new pending retry-dashboard',
  ],
])('a failure says what is saved, what runs and what helps (%#)', async (deps, input, said) => {
  // `steps` is left out of the comparison, as the overrides here mostly don't record themselves.
  expect(await change(deps, input)).toMatchObject({ ok: false, said });
});

test('a busy profile is left alone', async () => {
  // Holds the profile as another change would. The empty `steps` shows that the transaction then
  // neither wrote nor proved anything.
  const lease = beginProfileRuntimeTransition('work');
  expect(await change()).toEqual({ ok: false, steps: '', said: 'transition-busy preflight old conflicted retry' });
  lease?.release();
});

test.each([
  ['writeConfig', 'config-write unknown'],
  ['converge', 'managed-provision new'],
])('what outlasts the deadline keeps the profile until it has ended: %s', async (slow, said) => {
  // Stays pending well past the 20 ms deadline and can end only by rejecting, as its type has no
  // value.
  const late = Promise.withResolvers<never>();
  const done = await change({ [slow]: () => late.promise }, { foregroundDeadlineMs: Date.now() + 20 });
  // A write that is still going on leaves the saved state `unknown`. When `converge` is the slow
  // one, the write is already done, hence `new`.
  expect(done.said).toBe(`runtime-timeout ${said} pending wait-or-restart-desktop`);
  // The outcome is out, but the operation isn't over, so the profile must stay taken. A rejection
  // ends it as well as a success would; the poll below allows for the release coming a little
  // later.
  expect(isProfileRuntimeTransitioning('work')).toBe(true);
  late.reject(new Error('at last'));
  await expect.poll(() => isProfileRuntimeTransitioning('work')).toBe(false);
});

test.each<[string, Partial<ModelConfig>, Partial<ModelConfig>, boolean]>([
  ['a named custom provider', {}, { provider: 'custom:b', baseUrl: 'http://b/v1/' }, true],
  ['another spelling of GLM', { provider: 'glm' }, { provider: 'zai' }, true],
  ['an address that only the engine knows', { provider: 'minimax', baseUrl: '' }, { provider: 'minimax' }, true],
  ['another address', {}, { baseUrl: 'http://a/v1' }, false],
  ['no API mode at all', {}, { apiMode: '' }, false],
  ['another API mode', { apiMode: 'codex_responses' }, {}, false],
])('evidence with %s', (_, asked, live, proves) => {
  // The evidence carries no `runtimeRoute`, so it is the target passed here that gets compared.
  expect(runtimeRouteEvidenceFailure(proof(live), { ...target, ...asked }) === undefined).toBe(proves);
});
