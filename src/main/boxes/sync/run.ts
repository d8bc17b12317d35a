import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import {
  type BoxMcpRow,
  type BoxSnapshot,
  FEATURE_SERVICES,
  type WithdrawalItem,
} from '../../../shared/boxes/snapshot.ts';
import { besideRun, type WaitFor, type Work, whenOneIsReady } from '../beside.ts';
import type { ModelOffer } from '../store/candidate.ts';
import type { BoxSyncRequest, BoxSyncResult } from './types.ts';

/** What comes after the models. */
export const BACKGROUND_PARTS = ['video', 'knowledgeBase', 'skills'] as const;
type BackgroundPart = (typeof BACKGROUND_PARTS)[number];

/** The box as it stood once its models were in place, and what of an earlier run still worked then. */
export interface AfterModels {
  snapshot: BoxSnapshot;
  retainedServices: string[];
  retainedParts: BackgroundPart[];
}

/** One synchronisation while it runs. */
export interface Run {
  request: BoxSyncRequest;
  /** The time limit, the session's end and the user's cancel. */
  signal: AbortSignal;
  /** What takes longer than the run waits for it. */
  putOff: Work[];
  current: () => boolean;
  /** What a failure at this moment is called, and which parts it is about. */
  failure: { code: string; parts: readonly BackgroundPart[] };
  discoveredBoxes?: DiscoveredBox[];
  afterModels?: AfterModels;
  mcpRows?: BoxMcpRow[];
  withdrawals: WithdrawalItem[];
  offer?: ModelOffer;
}

/** Waits for what may go on beside the run. */
export const patienceOf = ({ request, signal, putOff }: Run, ms: number): WaitFor =>
  besideRun({
    session: request.session.signal,
    cancel: request.signal,
    signal,
    ms: Math.min(ms, request.patienceMs ?? ms),
    putOff,
  });

/** The features that these services stand behind. */
export function partsServedBy(names: readonly string[]): BackgroundPart[] {
  const parts = ['video', 'knowledgeBase'] as const;
  return parts.filter((part) => FEATURE_SERVICES[part].some((name) => names.includes(name)));
}

export function addWithdrawals(run: Run, items: WithdrawalItem[]): void {
  for (const item of items) {
    if (!run.withdrawals.some(({ kind, name }) => kind === item.kind && name === item.name)) run.withdrawals.push(item);
  }
}

/** The result with what the run has gathered on its way. */
export function finish(
  { request, discoveredBoxes, withdrawals, offer, putOff }: Run,
  result: BoxSyncResult,
): BoxSyncResult {
  const isHeard = withdrawals.length > 0 && isWanted(request);
  return {
    ...result,
    ...(discoveredBoxes && { discoveredBoxes }),
    ...(isHeard && { withdrawals }),
    ...(offer && { offer }),
    ...(putOff.length > 0 && { unfinished: whenOneIsReady(putOff) }),
  };
}

/** Ends the run early. Models that are in place stay, and the snapshot says what became of the rest. */
export function fail(run: Run, given: Partial<Pick<BoxSyncResult, 'status' | 'code'>> = {}): BoxSyncResult {
  const { request, afterModels, mcpRows, failure } = run;
  run.putOff = []; // What failed would fail again at once.
  const status = given.status ?? (run.current() ? 'failed' : 'stopped');
  const isCancelled = request.signal?.aborted && isWanted(request);
  const cancelCode = afterModels ? 'background-cancelled' : 'cancelled';
  const code = isCancelled ? cancelCode : (given.code ?? failure.code);
  if (!afterModels) return finish(run, { status, code });

  const snapshot = structuredClone(afterModels.snapshot);
  for (const part of BACKGROUND_PARTS) {
    snapshot.features[part] = {
      state: afterModels.retainedParts.includes(part) ? 'retained' : 'unavailable',
      code: isCancelled || failure.parts.includes(part) ? code : 'background-not-applied',
    };
  }
  if (mcpRows) {
    snapshot.mcpServers = mcpRows.map(({ stage, ...row }) => {
      if (stage === 'awaiting-reply' || stage === 'awaiting-consent') return { ...row, stage };
      const state = afterModels.retainedServices.includes(row.name) ? 'retained' : 'unavailable';
      return { ...row, state, code: row.code ?? code };
    });
  }
  return finish(run, { status, code, snapshot });
}

/** Whether whoever asked is still there to hear the answer. */
const isWanted = ({ session, current }: BoxSyncRequest) => !session.signal.aborted && current();
