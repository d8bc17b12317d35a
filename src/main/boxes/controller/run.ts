import { loadCommandSecrets } from '../../engine-files/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { synchronizeBox } from '../sync/synchronize.ts';
import type { BoxSyncRequest, BoxSyncResult } from '../sync/types.ts';
import { type Activation, isOccupied, isUsable, readVersion, type SyncWish } from './activation.ts';
import { adoptPreparedRuntime, rebasePendingAdoption } from './adoption.ts';
import { followElsewhere, knownBox } from './elsewhere.ts';
import { abandonPreparations, takeAnswers, takeResult, takeSnapshot } from './outcome.ts';

/** One run at a time, then an attempt to bring what it saved into effect. Its outcome stands in the status. */
export async function synchronize(it: Activation, wish: SyncWish = {}, onModelsReady?: () => void): Promise<void> {
  if (!isUsable(it)) return;
  if (isOccupied(it)) {
    // What the user wants is taken up once the engines have restarted.
    if (wish.afterSync && !it.syncController) it.wish = wish;
    return;
  }
  const version = readVersion(it);
  if (version === undefined) return takeResult(it, { status: 'failed', code: 'mcp-config-failed' });
  it.baseline = version;
  rebasePendingAdoption(it, version);
  it.wish = wish;
  it.synchronizing = true;
  it.syncController = new AbortController();
  const beginning = { phase: 'syncing', code: undefined, searchCode: undefined, progress: 'discovering' } as const;
  Object.assign(it.state, beginning, { canCancel: true });
  let result: BoxSyncResult | undefined;
  try {
    await it.usage?.sample();
    await loadCommandSecrets(it.state.profile); // No service may name a key that comes from there.
    result = await runOnce(it, wish, it.syncController.signal, onModelsReady);
    if (result.snapshot) await followElsewhere(it, knownBox(result.snapshot, result.offer));
  } catch {
    it.wish = undefined;
    // The error's own text may quote a box, or a file with keys in it.
    takeResult(it, { status: 'failed', code: 'sync-failed' });
    if (it.state.snapshot) abandonPreparations(it.state.snapshot, 'sync-failed');
  } finally {
    it.synchronizing = false;
    it.syncController = undefined;
  }
  // The profile still names the old address, where somebody else may answer by now.
  if (result?.status === 'address-updated') return synchronize(it, { afterSync: wish.afterSync });
  void it.usage?.sample();
  if (result?.snapshot) void it.engines.releaseJobs();
  await adoptPreparedRuntime(it);
  if (!wish.afterSync || !isUsable(it) || !result?.snapshot) return;
  // A box that is new, or was found again, doesn't wait an hour for its report.
  if (!['sent', 'partial'].includes(it.state.reportStatus ?? '')) void it.usage?.report();
  // A service or a skill that failed takes nothing from the models.
  if (result.status === 'runtime-busy' || result.code === 'background-cancelled') return;
  await wish.afterSync();
  await adoptPreparedRuntime(it); // A first default changes what the engine has to take over.
}

type Question = Partial<BoxSyncRequest> & { signal: AbortSignal };

/** Has the boxes of the network asked for this profile; whoever answers is shown at once. */
export function askBox(it: Activation, question: Question): Promise<BoxSyncResult> {
  return synchronizeBox({
    artifact: getArtifactCapabilities(),
    local: true,
    identityRoot: it.root,
    profileDir: it.profileDir,
    pythonPath: enginePaths.OSTREL_PYTHON,
    session: it.session,
    current: it.current,
    onDiscovered(rows) {
      if (it.current() && !question.signal.aborted) it.state.discoveredBoxes = rows;
    },
    ...question,
  });
}

async function runOnce(it: Activation, wish: SyncWish, signal: AbortSignal, onModelsReady?: () => void) {
  const { address, expectedSerial } = wish;
  const { state, session } = it;
  const isWanted = () => it.current() && !signal.aborted;
  let hasPublished = false;
  let result = await askBox(it, {
    address,
    expectedSerial,
    signal,
    onMcpProgress(serial, rows) {
      if (isWanted() && state.snapshot?.box.serialNumber === serial) state.snapshot.mcpServers = rows;
    },
    onModelsReady({ status, snapshot }) {
      if (!isWanted()) return;
      hasPublished = true;
      takeSnapshot(it, snapshot);
      state.code = status === 'saved' ? 'runtime-pending' : undefined;
      void it.usage?.sample(); // A new box's baseline, before its models can answer.
      it.engines.modelsChanged();
      onModelsReady?.();
    },
    onProgress(progress) {
      if (it.current()) Object.assign(state, { progress, canCancel: progress !== 'applying' && !signal.aborted });
    },
  });
  const isCancelled = signal.aborted && !session.signal.aborted;
  if (isCancelled) result = { ...result, status: 'failed', code: hasPublished ? 'background-cancelled' : 'cancelled' };
  if (result.status !== 'runtime-busy') it.wish = undefined;
  // Until then nothing is held up: neither a restart of the engines, nor a disconnect.
  void result.unfinished?.then(() => {
    if (isUsable(it) && !session.signal.aborted) it.wish ??= {};
  });
  if (result.snapshot?.mcpServers?.some((row) => row.state === 'conflict'))
    it.usage?.recordMcpConflicts(result.snapshot);
  takeResult(it, result);
  if (!result.snapshot && hasPublished && state.snapshot)
    abandonPreparations(state.snapshot, isCancelled ? 'background-cancelled' : 'background-not-applied');
  takeAnswers(it, result.discoveredBoxes ?? []);
  if (it.current() && (result.snapshot || result.remembered)) it.engines.modelsChanged();
  return result;
}

export function cancelSync(it: Activation): boolean {
  if (!it.state.canCancel || !(it.syncController || it.wish)) return false;
  // The end of a mere search takes away nothing that waits.
  if (!it.syncController || it.state.phase === 'syncing') it.wish = undefined;
  it.syncController?.abort();
  Object.assign(it.state, { canCancel: false, code: 'cancelled' });
  return true;
}
