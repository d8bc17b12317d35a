/*
 * Turns addresses into boxes whose hello has been read, and picks the one to synchronise with.
 * discover opens a round, starts on the remembered address at once, feeds in what the UDP sweep
 * hears and then waits for the probes still running. The round keeps the shared state: proved
 * boxes, refused rows, announcements already seen and the lanes that queue the probes. connect
 * needs no round and asks one typed address directly. Both end in outcome, which also decides
 * which box is remembered from then on.
 */
import { networkInterfaces } from 'node:os';
import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import type { DeviceBox } from '../../box-manifest/index.ts';
import { type Artifact, knowsBoxes } from '../distribution.ts';
import type { BoxAnnounce } from '../wire/datagrams.ts';
import { parseBoxAddress } from '../wire/protocol.ts';
import { type InterfaceSelection, readDiscoveryInterfaces } from './default-route.ts';
import { compareAddresses, type Interfaces, udpDiscoveryBudgetMs } from './networks.ts';
import { KNOWN_ADDRESS_TIMEOUT_MS, type ProbedBox, probe } from './probe.ts';
import { groupRows, projectDiscoveredBoxes, refusedRow } from './rows.ts';
import { discoverUdp } from './udp-sweep.ts';

const DISCOVERY_TIMEOUT_MS = 3000;
const PROBES_AT_ONCE = 64;

export interface DiscoveryOptions {
  signal?: AbortSignal;
  deviceId?: string;
  remembered?: DeviceBox;
  /** Without it no datagram is sent, and only the remembered box is asked. */
  allowBroadcast?: boolean;
  /** Selects no box. */
  listOnly?: boolean;
  /** For `connect`: another box at that address isn't selected. */
  expectedSerial?: string;
  /**
   * Gets the whole list so far, not just what was added, and isn't called once the round's time is
   * up or the search is cancelled.
   */
  onUpdate?: (rows: DiscoveredBox[]) => void;
}

interface DiscoveryResult {
  status: 'disabled' | 'invalid-address' | 'cancelled' | 'found' | 'not-found';
  boxes: ProbedBox[];
  /** The box to synchronise with. */
  selected?: ProbedBox;
  /**
   * With 'found' this is the selected box under the address that answered, otherwise the entry
   * that was passed in.
   */
  remembered?: DeviceBox;
  rows?: DiscoveredBox[];
  interfaceSelection?: InterfaceSelection['status'];
  code?: 'box-incompatible';
}

const MACHINE = { listInterfaces, selectInterfaces: readDiscoveryInterfaces, sweep: discoverUdp, probe };

export type DiscoveryDeps = Partial<typeof MACHINE>;

/** Finds boxes, and takes none for found until its hello names the serial that it claimed. Never throws. */
export function createDiscovery(artifact: Artifact, deps: DiscoveryDeps = {}) {
  const machine = { ...MACHINE, ...deps };

  async function discover(options: DiscoveryOptions = {}): Promise<DiscoveryResult> {
    const { signal, remembered, allowBroadcast, listOnly } = options;
    if (!knowsBoxes(artifact)) return { status: 'disabled', boxes: [], remembered };
    const selection = allowBroadcast ? await machine.selectInterfaces(machine.listInterfaces(), signal) : undefined;
    const { interfaces = {}, unicastInterfaces = {} } = selection ?? {};
    // Two interfaces with a broadcast and no sweep need 2500 ms, which is raised to 3000; with 253
    // hosts to sweep it is 5030.
    const budget = Math.max(DISCOVERY_TIMEOUT_MS, udpDiscoveryBudgetMs(interfaces, unicastInterfaces));
    // The round's clock starts here, after the route has been read, so a slow route tool costs the
    // probes nothing. With Infinity only the limit of the single probe applies.
    const round = createRound(machine.probe, allowBroadcast || listOnly ? budget : Infinity, interfaces, options);

    const address = remembered && parseBoxAddress(remembered.address);
    // Must come before the sweep: prove subtracts the probes started here from the number of
    // lanes.
    if (address) round.proveAlone({ ...remembered, address, ipMode: 'unknown', hardwareModel: '' });
    if (allowBroadcast) {
      const heard = await machine.sweep({ interfaces, unicastInterfaces, signal, onAnnouncement: round.prove });
      // Announcements already passed on during the sweep are dropped as seen; this catches a sweep
      // that only returns them.
      heard.forEach(round.prove);
    }
    const boxes = await round.proved();
    if (signal?.aborted) return { status: 'cancelled', boxes: [], remembered };

    // The boxes are sorted by address, so a serial proved at several addresses is selected under
    // the numerically lowest.
    const selected = listOnly ? undefined : boxes.find(({ hello }) => hello.serialNumber === remembered?.serialNumber);
    return { ...outcome(boxes, selected, remembered), rows: round.rows(), interfaceSelection: selection?.status };
  }

  async function connect(input: string, options: DiscoveryOptions = {}): Promise<DiscoveryResult> {
    const { signal, deviceId, remembered, listOnly, expectedSerial } = options;
    if (!knowsBoxes(artifact)) return { status: 'disabled', boxes: [], remembered };
    const address = parseBoxAddress(input);
    if (!address) return { status: 'invalid-address', boxes: [], remembered };
    const answer = await machine.probe(address, { deviceId, signal });
    if (signal?.aborted) return { status: 'cancelled', boxes: [], remembered };
    if ('failure' in answer) {
      return {
        ...outcome([], undefined, remembered),
        ...(answer.failure === 'incompatible' && { code: 'box-incompatible' }),
      };
    }
    const box = { address, hello: answer.hello };
    // An unwanted box is still listed in boxes, though the status is then 'not-found'.
    const isWanted = !listOnly && (!expectedSerial || expectedSerial === box.hello.serialNumber);
    return outcome([box], isWanted ? box : undefined, remembered);
  }

  return { discover, connect };
}

function outcome(boxes: ProbedBox[], selected: ProbedBox | undefined, remembered?: DeviceBox): DiscoveryResult {
  if (!selected) return { status: 'not-found', boxes, remembered };
  const { address, hello } = selected;
  return { status: 'found', boxes, selected, remembered: { address, serialNumber: hello.serialNumber } };
}

/** The probes of one round. They run in lanes, so that a flood of announcements opens no flood of connections. */
function createRound(ask: typeof probe, budgetMs: number, interfaces: Interfaces, options: DiscoveryOptions) {
  const { signal, deviceId, remembered, onUpdate } = options;
  const endsAt = performance.now() + budgetMs;
  const boxes: ProbedBox[] = [];
  const refused: DiscoveredBox[] = [];
  const seen = new Set<string>();
  const alone: Promise<void>[] = [];
  const lanes: Promise<void>[] = [];
  let turn = 0;

  const rows = () => groupRows([...projectDiscoveredBoxes(boxes), ...refused], interfaces, remembered);
  // Also records the pair, so ask once per candidate. The left size is read before add runs: 0 < 1
  // for a new pair, 1 < 1 for a repeated one.
  const isNew = ({ address, serialNumber }: BoxAnnounce) => seen.size < seen.add(`${address} ${serialNumber}`).size;

  async function examine(announcement: BoxAnnounce): Promise<void> {
    const { address, serialNumber } = announcement;
    // A candidate whose turn comes after the end is dropped without a probe or a row.
    const left = endsAt - performance.now();
    if (left <= 0 || signal?.aborted) return;
    // The extra millisecond lets a probe run out just past the end instead of before it: with
    // 2999.4 ms left the limit is 3001.
    const answer = await ask(address, {
      deviceId,
      signal,
      timeoutMs: Math.min(KNOWN_ADDRESS_TIMEOUT_MS, Math.ceil(left) + 1),
    });
    // Even a valid hello that comes too late is refused, as unreachable.
    const isLate = performance.now() >= endsAt;
    if ('failure' in answer) refused.push(refusedRow(announcement, answer.failure));
    else if (isLate) refused.push(refusedRow(announcement, 'unreachable'));
    else if (answer.hello.serialNumber !== serialNumber) refused.push(refusedRow(announcement, 'identity-mismatch'));
    else boxes.push({ address, hello: answer.hello, announcement });
    if (!isLate && !signal?.aborted) onUpdate?.(rows());
  }

  return {
    rows,
    /** In a lane of its own: nobody waits behind a remembered box that is gone. */
    proveAlone(candidate: BoxAnnounce): void {
      if (isNew(candidate)) alone.push(examine(candidate));
    },
    prove(candidate: BoxAnnounce): void {
      if (!isNew(candidate)) return;
      // With one probe alone there are 63 lanes: turns 0 to 62 start at once, and turn 63 waits
      // behind lane 0.
      const lane = turn++ % (PROBES_AT_ONCE - alone.length);
      lanes[lane] = lanes[lane]?.then(() => examine(candidate)) ?? examine(candidate);
    },
    async proved(): Promise<ProbedBox[]> {
      // Waits only for what is queued by now, so call it when the sweep has ended.
      await Promise.all([...alone, ...lanes]);
      return boxes.toSorted((a, b) => compareAddresses(a.address, b.address));
    },
  };
}

function listInterfaces(): Interfaces {
  try {
    return networkInterfaces();
  } catch {
    // Some sandboxes refuse the list; a typed or remembered address works without it.
    return {};
  }
}
