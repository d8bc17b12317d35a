/*
 * Settles which box a run talks to. A given address is tried directly; otherwise discovery looks
 * for the box known from earlier, or just lists what it finds. The caller gets a box to go on
 * with, or a finished result when nothing was found, only a list was wanted, or the box had moved.
 */
import { checkedBox, type DeviceBox, type ManagedBinding, readSharedBox } from '../../box-manifest/index.ts';
import { createDiscovery, type DiscoveryDeps, type DiscoveryOptions } from '../discovery/discovery.ts';
import { projectDiscoveredBoxes } from '../discovery/rows.ts';
import { fail, finish, type Run } from './run.ts';
import type { BoxSyncResult } from './types.ts';

/** The box to synchronise with, proved by its hello; or the result of a run that ends here. */
export async function findBox(
  run: Run,
  binding: ManagedBinding,
  deviceId: string,
  deps?: DiscoveryDeps,
): Promise<DeviceBox | BoxSyncResult> {
  const { request, signal } = run;
  const { address, expectedSerial, discoverOnly = false } = request;
  const previous = previousBox(request.identityRoot, binding);
  if (!address && !previous && !discoverOnly) return { status: 'not-connected' };

  request.onProgress?.('discovering');
  const discovery = createDiscovery(request.artifact, deps);
  const options: DiscoveryOptions = {
    expectedSerial,
    deviceId,
    signal,
    remembered: previous,
    allowBroadcast: discoverOnly,
    listOnly: discoverOnly,
    onUpdate: (rows) => run.current() && request.onDiscovered?.(rows),
  };
  const found = await (address ? discovery.connect(address, options) : discovery.discover(options));
  run.discoveredBoxes = found.rows ?? projectDiscoveredBoxes(found.boxes);
  const code = found.code ?? 'box-unreachable';
  // A search for a list that found no rows isn't finished here but goes on to the checks below.
  if (discoverOnly && run.discoveredBoxes.length > 0) return finish(run, { status: 'discovered' });
  if (!found.selected || !run.current()) return fail(run, { code });

  const box = { address: found.selected.address, serialNumber: found.selected.hello.serialNumber };
  // Takes a given address, and the caller expecting the very box known before. If that box was at
  // A and answers at B, the new address is stored and the run ends without synchronising; at A
  // again, it goes on.
  const hasMoved = address && previous && expectedSerial === previous.serialNumber && box.address !== previous.address;
  if (!hasMoved) return box;
  if (!request.session.rememberBox(previous, box)) return fail(run, { code: 'address-update-failed' });
  return finish(run, { status: 'address-updated', remembered: box });
}

/** Earlier versions kept it in the binding, and the earliest only its serial. */
function previousBox(root: string, { remembered, activeBoxSerial }: ManagedBinding): DeviceBox | undefined {
  // The shared record wins over the binding. A bare serial still counts as a previous box, so the
  // search runs instead of ending as `not-connected`.
  const known = readSharedBox(root) ?? checkedBox(remembered);
  return known ?? (activeBoxSerial ? { address: '', serialNumber: activeBoxSerial } : undefined);
}
