import { whileBusy } from '../../../shared/while-busy.ts';
import { type Activation, isOccupied, isUsable } from './activation.ts';
import { isInPlace, takeAnswers } from './outcome.ts';
import { askBox, synchronize } from './run.ts';

/** Looks for boxes. What stands in the profiles, and what is said of it, stays as it was. */
export async function search(it: Activation, address?: string): Promise<void> {
  if (!isUsable(it) || isOccupied(it)) return;
  const { state } = it;
  const { phase, code, canCancel } = state;
  const mark = (busy: boolean) => {
    it.synchronizing = busy;
  };
  const stopping = new AbortController();
  it.syncController = stopping;
  Object.assign(state, { searchCode: undefined, progress: 'discovering', canCancel: true });
  const asked = whileBusy(mark, () => askBox(it, { address, discoverOnly: true, signal: stopping.signal }));
  const result = await asked.catch(() => undefined); // As if nobody had answered.
  it.syncController = undefined;
  Object.assign(state, { code, canCancel, progress: undefined });
  if (stopping.signal.aborted) return;
  const found = result?.discoveredBoxes ?? [];
  state.discoveredBoxes = found;
  if (found.length === 0) state.searchCode = result?.code ?? 'box-unreachable';
  takeAnswers(it, found);
  // It is back: what the last run couldn't fetch can be had.
  if (phase === 'failed' && code === 'box-unreachable' && isInPlace(it, found)) void synchronize(it);
}
