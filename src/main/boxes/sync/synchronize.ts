import type { DiscoveryDeps } from '../discovery/discovery.ts';
import { knowsBoxes } from '../distribution.ts';
import { withTimeLimit } from '../wire/http.ts';
import { applyModels } from './apply-models.ts';
import { applyRest } from './apply-rest.ts';
import { deviceIdForBoxes } from './device-id.ts';
import { findBox } from './find-box.ts';
import { type ReadBox, readBox } from './read-box.ts';
import { fail, type Run } from './run.ts';
import type { BoxSyncRequest, BoxSyncResult } from './types.ts';
import { type ProfileState, readProfileState } from './withdrawals.ts';

/** For reading the box and applying its models. */
const MODELS_LIMIT_MS = 120_000;
/** For the rest, whose parts have limits of their own. */
const REST_LIMIT_MS = 20 * 60_000;

/** One synchronisation of one profile with one box, or one search for boxes. Never throws. */
export async function synchronizeBox(request: BoxSyncRequest, deps?: DiscoveryDeps): Promise<BoxSyncResult> {
  if (!knowsBoxes(request.artifact) || !request.local) return { status: 'disabled' };
  const stopped = AbortSignal.any([request.session.signal, ...(request.signal ? [request.signal] : [])]);
  const run: Run = {
    request,
    signal: stopped,
    putOff: [],
    current: () => !run.signal.aborted && request.current(),
    failure: { code: 'manifest-invalid', parts: ['video', 'knowledgeBase'] },
    withdrawals: [],
  };
  /** A failure is named by the step that it ended: its own text may quote a box or a file. */
  const within = <T>(ms: number, work: () => Promise<T>) =>
    withTimeLimit(stopped, ms, (signal) => {
      run.signal = signal;
      return work().catch(() => fail(run));
    });
  const begun = await within(MODELS_LIMIT_MS, () => synchronizeModels(run, deps));
  return 'status' in begun ? begun : within(REST_LIMIT_MS, () => applyRest(run, begun.read, begun.before));
}

async function synchronizeModels(
  run: Run,
  deps?: DiscoveryDeps,
): Promise<BoxSyncResult | { read: ReadBox; before: ProfileState }> {
  const { identityRoot, profileDir } = run.request;
  const deviceId = deviceIdForBoxes(identityRoot, run.current);
  const before = readProfileState(identityRoot, profileDir);
  const found = await findBox(run, before.binding, deviceId, deps);
  if ('status' in found) return found;
  const read = await readBox(run, found, deviceId, before.binding);
  return (await applyModels(run, read, before)) ?? { read, before };
}
