/** What the end of a run or of a report means for the status. */
import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import { type BoxSnapshot, boxReportCodes } from '../../../shared/boxes/snapshot.ts';
import type { BoxStatus } from '../../../shared/boxes/status.ts';
import { type DeviceBox, readSharedBox } from '../../box-manifest/index.ts';
import { askedOffers } from '../consent/offers.ts';
import type { BoxSyncResult } from '../sync/types.ts';
import type { UsageReportResult } from '../usage/exchange.ts';
import type { Activation } from './activation.ts';

/**
 * These belong to one box and are wiped when another takes its place.
 */
const REPORT_FIELDS = ['reportStatus', 'reportReason', 'reportIgnoredCodes', 'lastReportAt'] as const;

export function takeSnapshot({ state, generation }: Activation, snapshot: BoxSnapshot): void {
  // Before the first snapshot the serial remembered from the start stands in, so the same box
  // keeps its report fields.
  const earlier = state.snapshot?.box.serialNumber ?? state.connectedSerial;
  if (earlier !== snapshot.box.serialNumber) for (const field of REPORT_FIELDS) delete state[field];
  // In generation 3, a box with serial A1 turns the context id from "3" into "3:A1". Ids that a
  // page got earlier stop matching from here on.
  Object.assign(state, { snapshot, needsAddress: false, contextId: `${generation}:${snapshot.box.serialNumber}` });
}

function phaseAfter({ status, code }: BoxSyncResult, hasSnapshot: boolean): Partial<BoxStatus> {
  switch (status) {
    case 'committed':
    case 'unchanged':
      return { phase: 'ready', lastSyncAt: new Date().toISOString() };
    case 'saved':
      return { phase: 'deferred', code: 'runtime-pending' };
    case 'runtime-busy':
      return { phase: 'deferred', code: 'runtime-busy', canCancel: true };
    case 'not-connected':
      return { phase: 'idle' };
    case 'address-updated':
      // The address alone was changed, so the phase depends on whether an earlier snapshot can
      // still be shown.
      return { phase: hasSnapshot ? 'ready' : 'idle' };
    default:
      // A status without a code of its own serves as the code, so a failure is never without one.
      return { phase: 'failed', code: code ?? status };
  }
}

export function takeResult(it: Activation, result: BoxSyncResult): void {
  const { state } = it;
  // The later object wins: code and canCancel are cleared first, and a busy runtime then sets both
  // again.
  Object.assign(
    state,
    { code: undefined, progress: undefined, canCancel: false },
    phaseAfter(result, Boolean(state.snapshot)),
  );
  if (result.discoveredBoxes) state.discoveredBoxes = result.discoveredBoxes;
  // Must come before the lines below: it sets the snapshot whose address is patched, and the
  // context id that the withdrawal is compared with.
  if (result.snapshot) takeSnapshot(it, result.snapshot);
  if (result.remembered && state.snapshot) state.snapshot.box.address = result.remembered.address;

  const { contextId } = state;
  if (state.withdrawal?.contextId !== contextId) state.withdrawal = undefined;
  if (!result.withdrawals?.length || !contextId || !result.snapshot) return;
  // Items the page hasn't taken yet are carried over. The same kind and name appears once, with
  // the newest item's content. The raised revision gives the notice a new id, so taking it by the
  // old one fails.
  const all = [...(state.withdrawal?.items ?? []), ...result.withdrawals];
  it.withdrawalRevision += 1;
  state.withdrawal = {
    id: `${contextId}:${it.withdrawalRevision}`,
    contextId,
    serialNumber: result.snapshot.box.serialNumber,
    items: [...new Map(all.map((item) => [`${item.kind}:${item.name}`, item])).values()],
  };
}

/** The user's yes. What it was given to isn't asked about any more, however long its synchronisation takes. */
export function allowAsked({ state, session }: Activation, ids: readonly string[]): boolean {
  const { snapshot } = state;
  if (!snapshot || !session.allow(snapshot.box.serialNumber, askedOffers(snapshot, ids))) return false;
  // Changes the snapshot in place, so the next status already comes without these questions.
  for (const row of [...snapshot.models, ...(snapshot.mcpServers ?? [])]) {
    if (row.question && ids.includes(row.question.id)) Object.assign(row, { question: undefined, stage: undefined });
  }
  return true;
}

const isAt =
  ({ address }: DeviceBox) =>
  (row: DiscoveredBox) =>
    (row.addresses ?? [row.address]).includes(address);

/** Notes who answered at the connected box's address. Silence there proves nothing, and changes nothing. */
export function takeAnswers({ root, state, current, engines }: Activation, rows: DiscoveredBox[]): void {
  const box = rows.length > 0 && current() ? readSharedBox(root) : undefined;
  const { strangerAt } = state;
  for (const row of box ? rows.filter(isAt(box)) : []) {
    const isOurs = row.serialNumber === box?.serialNumber;
    // A stranger is either our serial with a mismatched identity, or another serial that answered
    // without error. Our box with any other error neither sets nor clears the mark.
    if (isOurs ? row.connectionError === 'identity-mismatch' : !row.connectionError) state.strangerAt = box?.address;
    else if (isOurs && !row.connectionError && strangerAt === box?.address) state.strangerAt = undefined;
  }
  // Told only when the mark differs from the one at the start, not after every look.
  if (strangerAt !== state.strangerAt) engines.modelsChanged();
}

/** Whether the connected box has answered where it was. */
export function isInPlace({ root }: Activation, rows: DiscoveredBox[]): boolean {
  const box = readSharedBox(root);
  const isOurs = (row: DiscoveredBox) => row.serialNumber === box?.serialNumber && !row.connectionError;
  // The test for a box has to stay first, because `isAt` reads its address.
  return box !== undefined && rows.filter(isAt(box)).some(isOurs);
}

/** Nothing is left "preparing" by a run that has ended. */
export function abandonPreparations({ features, mcpServers = [] }: BoxSnapshot, code: string): void {
  for (const part of [...Object.values(features), ...mcpServers]) {
    if (part.state === 'preparing') Object.assign(part, { state: 'unavailable', stage: undefined, code });
  }
}

export function takeReport(state: BoxStatus, { status, ignored = [] }: UsageReportResult): void {
  const isTaken = status === 'sent' || status === 'partial';
  // Follows the order of `boxReportCodes`: three ignored entries with one code give that code
  // once, and a code not in the list is left out.
  const codes = boxReportCodes.filter((code) => ignored.some((entry) => entry.code === code));
  // Other results are shown as failed, with the result itself as the reason: "wrong-box" gives
  // status "failed", reason "wrong-box" and the ignored codes.
  state.reportStatus = isTaken || status === 'blocked' ? status : 'failed';
  state.reportReason = isTaken || status === 'blocked' ? undefined : status;
  state.reportIgnoredCodes = status === 'partial' || status === 'wrong-box' ? codes : undefined;
  // A failed report leaves the time of the last successful one standing.
  if (isTaken) state.lastReportAt = new Date().toISOString();
}
