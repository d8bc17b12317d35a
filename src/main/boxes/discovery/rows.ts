/*
 * Turns what a search heard into rows for a list, and asks the network nothing itself. A probed
 * box becomes a row with what its hello told, an announced box that could not be spoken to becomes
 * one with a connection error, and both kinds are then folded by serial number, the best address
 * giving the row its fields.
 */
import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import type { DeviceBox } from '../../box-manifest/index.ts';
import type { BoxAnnounce } from '../wire/datagrams.ts';
import { compareAddresses, type Interfaces, isInOwnNetwork } from './networks.ts';
import type { ProbedBox } from './probe.ts';

/** Anybody on the network may answer, with megabytes, and the pane reads the list twice a second. */
const MOST_CHARACTERS = 200;

/** A row for each address that answered. */
export function projectDiscoveredBoxes(boxes: readonly ProbedBox[]): DiscoveredBox[] {
  return boxes.map(({ address, hello, announcement }) => {
    // "ready" wins wherever it stands: the states switching, ready give "ready", and an empty
    // catalog gives "unavailable".
    const states = hello.catalog.items.map(({ state }) => state);
    return {
      address,
      serialNumber: hello.serialNumber,
      siteName: hello.site.name?.slice(0, MOST_CHARACTERS) ?? null,
      ipMode: announcement?.ipMode ?? 'unknown',
      hardwareModel: announcement?.hardwareModel || null,
      consoleVersion: hello.consoleVersion.slice(0, MOST_CHARACTERS),
      state: (['ready', 'switching'] as const).find((state) => states.includes(state)) ?? 'unavailable',
    };
  });
}

export function refusedRow(announced: BoxAnnounce, connectionError: DiscoveredBox['connectionError']): DiscoveredBox {
  const hardwareModel = announced.hardwareModel || null;
  return { ...announced, hardwareModel, siteName: null, consoleVersion: '', state: 'unavailable', connectionError };
}

/** One row for each serial, under its best address; the remembered box first. */
export function groupRows(rows: DiscoveredBox[], interfaces: Interfaces, remembered?: DeviceBox): DiscoveredBox[] {
  // Lower is better: 0 answered in an own network, 1 answered elsewhere, 2 refused in an own
  // network, 3 refused elsewhere.
  const rank = (row: DiscoveredBox) =>
    (row.connectionError ? 2 : 0) + (isInOwnNetwork(row.address, interfaces) ? 0 : 1);
  const groups = new Map<string, DiscoveredBox & { addresses: string[] }>();
  for (const row of rows.toSorted((a, b) => rank(a) - rank(b) || compareAddresses(a.address, b.address))) {
    // The rows come best first, so the first of a serial founds the group and later ones only add
    // addresses. An address that refused is added only where the founding row refused too.
    const group = groups.get(row.serialNumber);
    if (!group) {
      const previous = row.serialNumber === remembered?.serialNumber;
      const addressChanged = previous && row.address !== remembered?.address;
      groups.set(row.serialNumber, { ...row, addresses: [row.address], previous, addressChanged });
    } else if ((group.connectionError || !row.connectionError) && !group.addresses.includes(row.address)) {
      group.addresses.push(row.address);
    }
  }
  return [...groups.values()].sort(
    (a, b) => Number(b.previous) - Number(a.previous) || compareAddresses(a.address, b.address),
  );
}
