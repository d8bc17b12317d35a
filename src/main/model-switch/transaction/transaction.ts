import type { ModelChangeStage, ModelRuntimeTransactionOutcome } from '../../../shared/models/model-change.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import { hasValidManagedDefaultSelection } from '../../cloud/index.ts';
import { beginProfileRuntimeTransition, type RuntimeTransitionLease } from '../../engine-state/index.ts';
import type { ModelRuntimeTransactionDeps, ModelRuntimeTransactionInput } from './contract.ts';
import { runtimeRouteEvidenceFailure } from './evidence.ts';
import { modelConfigState, runtimeConfigEquals } from './runtime-config.ts';
import { createStages } from './stages.ts';

type Outcome = ModelRuntimeTransactionOutcome;
type Ending = Pick<Outcome, 'code' | 'stage' | 'runtimeState' | 'recovery'> & {
  ok?: true;
  busyUntil?: Promise<unknown>;
};

const ending = (
  code: string,
  stage: ModelChangeStage,
  runtimeState: Outcome['runtimeState'],
  recovery: Outcome['recovery'],
): Ending => ({ code, stage, runtimeState, recovery });

const timedOut = (stage: ModelChangeStage, busyUntil?: Promise<unknown>): Ending => ({
  ...ending('runtime-timeout', stage, 'pending', 'wait-or-restart-desktop'),
  busyUntil,
});

const CONVERGENCE_FAILURES = [
  ['gateway-not-converged', 'gateway-restart-failed', 'restart-gateway'],
  ['workers-not-clean', 'runtime-workers-not-clean', 'restart-desktop'],
  ['transitioning', 'transition-busy', 'retry'],
  ['', 'runtime-convergence-failed', 'restart-desktop'],
] as const;

/**
 * Changes a profile's default route: stops what has the old credentials, writes, starts again, and has the engine prove
 * it. Never rejects and never rolls back; the outcome says how far it came. Each step answers why the change ends
 * there, or nothing to go on.
 */
export async function executeModelRuntimeTransaction(
  deps: ModelRuntimeTransactionDeps,
  input: ModelRuntimeTransactionInput,
): Promise<Outcome> {
  const { profile, before, target, spawnIdentityChanged: restarts } = input;
  const stages = createStages(input.foregroundDeadlineMs);
  const found = { saved: null as ModelConfig | null, gatewayRan: false };

  async function readSaved(): Promise<Ending | undefined> {
    const read = await stages.waitForForeground('readback', deps.readConfig);
    found.saved = read.kind === 'done' ? read.value : null;
    return read.kind === 'late' ? timedOut('readback') : undefined;
  }

  async function readBack(stateOnMismatch: Outcome['runtimeState']): Promise<Ending | undefined> {
    const late = await readSaved();
    if (late || runtimeConfigEquals(found.saved, target)) return late;
    return ending('config-readback-mismatch', 'readback', stateOnMismatch, 'retry');
  }

  function checkManagedDefault(): Ending | undefined {
    if (!target.managedDefaultProof || hasValidManagedDefaultSelection(profile, target)) return undefined;
    return ending('managed-default-selection-proof-invalid', 'readback', 'pending', 'retry');
  }

  function mayWrite(): boolean {
    try {
      return deps.canWriteConfig?.() ?? true;
    } catch {
      return false; // In doubt the user's file stays as it is.
    }
  }

  async function stopProcesses(): Promise<Ending | undefined> {
    const refused = (code: string, recovery: Outcome['recovery'] = 'inspect-gateway-owner') =>
      ending(`gateway-${code}`, 'preflight', 'conflicted', recovery);
    // What went wrong in asking is in the gateway's own log.
    const claim = await deps
      .claimGatewayOwnership()
      .catch(() => ({ controllable: false, code: 'ownership-probe-failed' }));
    if (!claim.controllable)
      return refused(claim.code, claim.code === 'owner-alive' ? 'close-other-desktop' : undefined);
    const running = await deps.whatRuns().catch(() => undefined);
    if (!running) return refused('status-failed');
    found.gatewayRan = running === 'gateway';

    if (input.dashboardIdentityChanged !== false) {
      const stop = await stages.waitForForeground('worker-stop', deps.stopDashboardAndKillWorkers);
      if (stop.kind === 'late') return timedOut('worker-stop', stop.settled);
      if (stop.kind === 'failed' || !stop.value.clean)
        return ending('worker-stop-failed', 'worker-stop', 'conflicted', 'restart-desktop');
    }
    if (running === 'nothing') return undefined;
    const stop = await stages.waitForForeground('gateway-stop', deps.stopGateway);
    if (stop.kind === 'late') return timedOut('gateway-stop', stop.settled);
    if (stop.kind === 'done' && stop.value) return undefined;
    return ending('gateway-stop-failed', 'gateway-stop', 'conflicted', 'inspect-gateway-owner');
  }

  async function write(): Promise<Ending | undefined> {
    const failed = (code: string) => ending(code, 'config-write', found.gatewayRan ? 'stopped' : 'unchanged', 'retry');
    if (!mayWrite()) return failed('config-write-skipped');
    const written = await stages.waitForForeground('config-write', deps.writeConfig);
    if (written.kind === 'late') return timedOut('config-write', written.settled);
    if (written.kind === 'failed') return failed('config-write-failed');
    return restarts ? undefined : readBack('unchanged');
  }

  async function prepare(isSaved: boolean): Promise<Ending | undefined> {
    if (!mayWrite()) return ending('config-write-skipped', 'preflight', 'unchanged', 'none');
    if (restarts) return (await stopProcesses()) ?? write();
    return isSaved ? undefined : write();
  }

  async function converge(lease: RuntimeTransitionLease): Promise<Ending> {
    const transition = {
      target,
      spawnIdentityChanged: restarts,
      gatewayRestartRequired: found.gatewayRan,
      runtimeTransitionLease: lease,
    };
    const result = await stages.waitForForeground(restarts ? 'managed-provision' : 'dashboard-ready', () =>
      Promise.try(deps.converge, transition, stages.enter).finally(lease.release),
    );
    if (result.kind === 'late') return timedOut(stages.reached());
    if (result.kind === 'failed') {
      const [, code, recovery] =
        CONVERGENCE_FAILURES.find(([words]) => String(result.error).includes(words)) ?? CONVERGENCE_FAILURES[3];
      const state = found.gatewayRan ? 'stopped' : 'conflicted';
      return ending(code, stages.reached(), restarts ? state : 'pending', recovery);
    }
    const judge = () => {
      const failure = runtimeRouteEvidenceFailure(result.value, target, deps.isOwnedProviderAlias);
      return failure && ending(failure.code, failure.stage, 'pending', 'retry-dashboard');
    };
    // Judged again after the last wait: the process that answered may have been replaced meanwhile.
    const failure = judge() ?? (await readBack(restarts ? 'converged' : 'pending')) ?? checkManagedDefault() ?? judge();
    return failure ?? { ...ending('ok', restarts ? 'readback' : 'dashboard-ready', 'converged', 'none'), ok: true };
  }

  async function run(): Promise<Ending> {
    const isSaved = runtimeConfigEquals(before, target);
    if (isSaved) {
      const failure = (await readBack('conflicted')) ?? checkManagedDefault();
      if (failure) return failure;
      if (!target.managedDefaultProof && !input.unfinished)
        return { ...ending('unchanged', 'readback', 'unchanged', 'none'), ok: true };
    }
    stages.enter('preflight');
    const lease = beginProfileRuntimeTransition(profile);
    if (!lease) return ending('transition-busy', 'preflight', 'conflicted', 'retry');
    const failure = await prepare(isSaved);
    if (!failure) return converge(lease);
    // What outlasted the deadline still works on the profile, and keeps others away until it has ended.
    if (failure.busyUntil) void failure.busyUntil.then(lease.release);
    else lease.release();
    return failure;
  }

  const { ok = false, busyUntil, ...end } = await run();
  // After a failure the user needs to know what is saved; while an operation goes on, nobody can say.
  if (busyUntil) found.saved = null;
  else if (!ok && end.stage !== 'readback') await readSaved();
  const configState = modelConfigState(found.saved, before, target);
  return { ok, ...end, authoritativeConfig: found.saved, configState, timings: stages.timings() };
}
