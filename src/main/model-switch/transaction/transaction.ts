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

/**
 * Changes a profile's default route, and has the engine prove it. It ends nobody's process: those with the old credentials
 * follow once they are idle. Never rejects and never rolls back; the outcome says how far it came. Each step answers why
 * the change ends there, or nothing to go on.
 */
export async function executeModelRuntimeTransaction(
  deps: ModelRuntimeTransactionDeps,
  input: ModelRuntimeTransactionInput,
): Promise<Outcome> {
  const { profile, before, target, spawnIdentityChanged } = input;
  const stages = createStages(input.foregroundDeadlineMs);
  let saved: ModelConfig | null = null;

  async function readSaved(): Promise<Ending | undefined> {
    const read = await stages.waitForForeground('readback', deps.readConfig);
    saved = read.kind === 'done' ? read.value : null;
    return read.kind === 'late' ? timedOut('readback') : undefined;
  }

  async function readBack(stateOnMismatch: Outcome['runtimeState']): Promise<Ending | undefined> {
    const late = await readSaved();
    if (late || runtimeConfigEquals(saved, target)) return late;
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

  async function write(): Promise<Ending | undefined> {
    const failed = (code: string) => ending(code, 'config-write', 'unchanged', 'retry');
    if (!mayWrite()) return failed('config-write-skipped');
    const written = await stages.waitForForeground('config-write', deps.writeConfig);
    if (written.kind === 'late') return timedOut('config-write', written.settled);
    if (written.kind === 'failed') return failed('config-write-failed');
    return readBack('unchanged');
  }

  async function prepare(isSaved: boolean): Promise<Ending | undefined> {
    if (!mayWrite()) return ending('config-write-skipped', 'preflight', 'unchanged', 'none');
    return isSaved ? undefined : write();
  }

  async function converge(lease: RuntimeTransitionLease): Promise<Ending> {
    const transition = { target, spawnIdentityChanged, runtimeTransitionLease: lease };
    const result = await stages.waitForForeground(spawnIdentityChanged ? 'managed-provision' : 'dashboard-ready', () =>
      Promise.try(deps.converge, transition, stages.enter).finally(lease.release),
    );
    if (result.kind === 'late') return timedOut(stages.reached());
    if (result.kind === 'failed') {
      const isBusy = String(result.error).includes('transitioning');
      const [code, recovery] = isBusy
        ? (['transition-busy', 'retry'] as const)
        : (['runtime-convergence-failed', 'restart-desktop'] as const);
      return ending(code, stages.reached(), 'pending', recovery);
    }
    const judge = () => {
      const failure = runtimeRouteEvidenceFailure(result.value, target, deps.isOwnedProviderAlias);
      return failure && ending(failure.code, failure.stage, 'pending', 'retry-dashboard');
    };
    // Judged again after the last wait: the process that answered may have been replaced meanwhile.
    const failure = judge() ?? (await readBack('pending')) ?? checkManagedDefault() ?? judge();
    return (
      failure ?? {
        ...ending('ok', spawnIdentityChanged ? 'readback' : 'dashboard-ready', 'converged', 'none'),
        ok: true,
      }
    );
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
  if (busyUntil) saved = null;
  else if (!ok && end.stage !== 'readback') await readSaved();
  const configState = modelConfigState(saved, before, target);
  return { ok, ...end, authoritativeConfig: saved, configState, timings: stages.timings() };
}
