/*
 * Draws the list row of a box, either the connected one or one that a search found. Both use
 * Device, which puts the main line above a folded list of technical facts. ConnectedDevice takes
 * its data from the snapshot and offers a sync. FoundDevice compares the search result with the
 * snapshot to decide between a "current" badge, a connect button, or neither.
 */
import type { ReactNode } from 'react';
import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import type { BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import { Badge, Button, classes, Disclosure, Facts, Icon } from '../../ui/index.ts';
import type { Box, TabProps } from './use-box.ts';
import { useWords } from './words.ts';

/** A box's row, and below it what only an administrator asks for. */
function Device({ facts, children }: { facts: [name: string, value: ReactNode][]; children: ReactNode }) {
  // Callers pass the names of facts as phrase keys, which are translated here; the values must
  // arrive ready to show.
  const { say } = useWords();
  return (
    <li className="device">
      <div className="row still">{children}</div>
      <Disclosure summary={say('device')}>
        <Facts facts={facts.map(([name, value]) => [say(name), value])} />
      </Disclosure>
    </li>
  );
}

export function ConnectedDevice({ box, snapshot }: TabProps) {
  const { say } = useWords();
  const { siteName, siteLocation, address, serialNumber, consoleVersion } = snapshot.box;
  return (
    <Device
      facts={[
        ['serial', serialNumber],
        ['version', consoleVersion],
      ]}
    >
      <span className="tile large">
        <Icon name="server" />
      </span>
      <span className="fill">
        <bdi>{siteName ?? say('unnamed')}</bdi>
        <span className="note soft">
          {siteLocation && `${say('location', { location: siteLocation })} · `}
          <span className="code">{address}</span>
        </span>
      </span>
      <Button icon="refresh" {...box.action('sync', () => window.ostrelAPI.syncIntranet())}>
        {say('syncNow')}
      </Button>
    </Device>
  );
}

/**
 * Serial number and address must both match, so a box that moved counts as another one and can be
 * connected at its new address. Without a snapshot nothing matches.
 */
const isSame = (found: DiscoveredBox, snapshot?: BoxSnapshot) =>
  snapshot?.box.serialNumber === found.serialNumber && snapshot.box.address === found.address;

export function FoundDevice({ box, found }: { box: Box; found: DiscoveredBox }) {
  const { say } = useWords();
  const { address, serialNumber, connectionError } = found;
  // A matching row isn't current while it has a connection error or the phase is "failed"; after a
  // failed sync it offers to connect again.
  const isCurrent = isSame(found, box.status.snapshot) && !connectionError && box.status.phase !== 'failed';
  // The serial number in the name tells one box's action from another's.
  const connect = box.action(`connect ${serialNumber}`, () => window.ostrelAPI.syncIntranet(address, serialNumber));
  return (
    <Device
      facts={[
        ['serial', serialNumber],
        ['version', found.consoleVersion],
        ['hardware', found.hardwareModel],
        ['ipMode', found.ipMode !== 'unknown' && say(found.ipMode)],
        ['otherAddresses', found.addresses?.filter((other) => other !== address).join(say('separator'))],
      ]}
    >
      <span className={classes('fill', connectionError && 'soft')}>
        <bdi>{found.siteName ?? say('unnamed')}</bdi>
        <span className={classes('note', connectionError ? 'bad' : 'soft')}>
          <span className="code">{address}</span>
          {` · ${say(connectionError ? `refused.${connectionError}` : `model.${found.state}`)}`}
          {found.previous && !isCurrent && ` · ${say(found.addressChanged ? 'previousMoved' : 'previous')}`}
        </span>
      </span>
      {isCurrent && (
        <Badge tone="ok">
          <Icon name="check" size={12} />
          {say('current')}
        </Badge>
      )}
      {!isCurrent && connectionError !== 'identity-mismatch' && (
        <Button size="small" {...connect} disabled={connect.disabled || Boolean(connectionError)}>
          {say('connect')}
        </Button>
      )}
    </Device>
  );
}
