/*
 * Shows which box the settings are connected to, lists the boxes that a search found, and offers
 * to sync, search again, try a typed address or disconnect. What is shown comes from the status
 * inside the given box, and the calls that connect, search or disconnect go through its request
 * function. Only the typed address and the open question about disconnecting are kept here, so
 * they are lost when the tab unmounts.
 */
import { useState } from 'react';
import type { DiscoveredBox } from '../../../shared/boxes/discovered-box.ts';
import { Badge, Banner, Button, Card, Disclosure, Facts, Field, Form, Input, SubmitButton } from '../../ui/index.ts';
import type { Box } from './use-box.ts';
import { useWords } from './words.tsx';

export function ConnectionTab({ box }: { box: Box }) {
  const { say } = useWords();
  // Kept as typed. The spaces are trimmed when the form is sent and when the button decides
  // whether it is enabled, so an address of spaces alone leaves it disabled.
  const [address, setAddress] = useState('');
  const { status, locked, request } = box;
  // A status without a list of found boxes counts as an empty one, so the section for them is left
  // out.
  const { snapshot, discoveredBoxes = [] } = status;
  const api = window.ostrelAPI;
  return (
    <div className="stack">
      {snapshot ? (
        <Card icon="server" title={snapshot.box.siteName ?? say('unnamed')}>
          {snapshot.box.siteLocation && <p>{say('location', { location: snapshot.box.siteLocation })}</p>}
          <p className="note">
            <bdi>{snapshot.box.address}</bdi>
          </p>
          <Disclosure summary={say('device')}>
            <Facts
              facts={[
                [say('serial'), snapshot.box.serialNumber],
                [say('version'), snapshot.box.consoleVersion],
              ]}
            />
          </Disclosure>
        </Card>
      ) : (
        <div>
          {!box.working && <strong>{say(status.phase === 'failed' ? 'connectFailed' : 'notConnectedYet')}</strong>}
          <p className="soft">{say('first')}</p>
        </div>
      )}
      {discoveredBoxes.length > 0 && (
        <section className="stack" aria-label={say('found')}>
          {discoveredBoxes.length > 1 && <Banner>{say('several')}</Banner>}
          {discoveredBoxes.map((found) => (
            <FoundBox key={`${found.serialNumber} ${found.address}`} box={box} found={found} />
          ))}
        </section>
      )}
      {!box.sameProfile && <Banner>{say('otherProfile')}</Banner>}
      <div className="ends">
        {snapshot && (
          <Button
            icon="refresh"
            disabled={!box.sameProfile}
            busy={box.working}
            onClick={() => request(() => api.syncIntranet())}
          >
            {say('syncNow')}
          </Button>
        )}
        <Button
          icon="search"
          disabled={!box.sameProfile}
          busy={box.working}
          onClick={() => request(() => api.discoverIntranet())}
        >
          {say('rediscover')}
        </Button>
      </div>
      <Disclosure summary={say('typeAddress')}>
        <Form onSubmit={() => request(() => api.discoverIntranet(address.trim()))}>
          <Field label={say('address')}>
            <Input
              dir="ltr"
              autoComplete="off"
              placeholder="http://192.168.1.20:18500/downloads"
              readOnly={locked}
              value={address}
              onChange={(event) => setAddress(event.target.value)}
            />
          </Field>
          <div className="ends">
            <SubmitButton disabled={locked || !address.trim()}>{say('checkAddress')}</SubmitButton>
          </div>
        </Form>
      </Disclosure>
      <Disconnect box={box} />
    </div>
  );
}

/**
 * One found box, with its address, its state and a button to connect. The button sends address and
 * serial number together, so the request names one particular device at one particular place.
 */
function FoundBox({ box, found }: { box: Box; found: DiscoveredBox }) {
  const { say } = useWords();
  const { address, serialNumber, connectionError } = found;
  const { snapshot, phase } = box.status;
  // Serial number and address must both match: the connected box, found again at a second address,
  // is not current there and keeps its button. An error on the found entry or a failed phase also
  // rules it out, which leaves a way to connect again. Without a snapshot the first comparison
  // fails already.
  const isCurrent =
    snapshot?.box.serialNumber === serialNumber &&
    snapshot.box.address === address &&
    !connectionError &&
    phase !== 'failed';
  // Leaves out the address that the card shows already: addresses [a, b] with address a gives [b].
  // A missing list gives an empty one.
  const others = found.addresses?.filter((other) => other !== address) ?? [];
  // An identity mismatch yields false, so the card gets no button at all. With another connection
  // error the button is there but disabled, and the badge names the reason.
  const connect = connectionError !== 'identity-mismatch' && (
    <Button
      kind="primary"
      size="small"
      disabled={box.locked || Boolean(connectionError)}
      onClick={() => box.request(() => window.ostrelAPI.syncIntranet(address, serialNumber))}
    >
      {say('connect')}
    </Button>
  );
  return (
    <Card title={found.siteName ?? say('unnamed')} end={isCurrent ? <Badge>{say('current')}</Badge> : connect}>
      <p className="ends">
        <bdi className="note">{address}</bdi>
        <Badge tone={connectionError && 'warn'}>
          {say(connectionError ? `refused.${connectionError}` : `model.${found.state}`)}
        </Badge>
        {found.previous && <Badge>{say(found.addressChanged ? 'previousMoved' : 'previous')}</Badge>}
      </p>
      <Disclosure summary={say('device')}>
        <Facts
          facts={[
            [say('serial'), serialNumber],
            [say('version'), found.consoleVersion],
            [say('hardware'), found.hardwareModel],
            [say('ipMode'), found.ipMode !== 'unknown' && say(found.ipMode)],
            [say('otherAddresses'), others.join(', ')],
          ]}
        />
      </Disclosure>
    </Card>
  );
}

/**
 * Disconnects in two steps: the first button only opens a question, and the second sends the
 * request. The question stays open after a refusal, with the reason below it.
 */
function Disconnect({ box }: { box: Box }) {
  const { say } = useWords();
  const [asking, setAsking] = useState(false);
  const [refusal, setRefusal] = useState('');
  const { contextId, snapshot, connectedSerial } = box.status;
  // The serial number from the status stands in when there is no snapshot, so a connection whose
  // snapshot is absent can still be ended. Without a context or a serial number the request could
  // not be made, and nothing is drawn.
  const serial = snapshot?.box.serialNumber ?? connectedSerial;
  if (!contextId || !serial) return null;

  const disconnect = () =>
    box.request(async () => {
      // A rejected call becomes undefined, which keeps it apart from a reply that says no: the
      // first reads as failed, the second as busy or refused, depending on its code.
      const reply = await window.ostrelAPI.disconnectIntranet(contextId, serial).catch(() => undefined); // Said below.
      // Closes the question on success only; a missing reply counts as not ok and keeps it open.
      setAsking(!reply?.ok);
      if (reply?.ok) return reply.status;
      setRefusal(
        !reply
          ? 'disconnectFailed'
          : ['runtime-busy', 'busy'].includes(reply.code)
            ? 'disconnectBusy'
            : 'disconnectRefused',
      );
      // After a refusal there is no new status to hand to box.request.
      return undefined;
    });
  // Clears the refusal of an earlier attempt, which would otherwise show again as soon as the
  // question reopens.
  const ask = () => {
    setAsking(true);
    setRefusal('');
  };
  return (
    <>
      <div className="ends">
        <Button kind="danger" icon="plug" disabled={box.locked} onClick={ask}>
          {say('disconnect')}
        </Button>
      </div>
      {asking && (
        <section className="stack" aria-label={say('disconnectTitle')}>
          <p>{say('disconnectHint')}</p>
          <div className="ends">
            <Button kind="danger" disabled={!box.sameProfile} busy={box.working} onClick={disconnect}>
              {say('disconnectYes')}
            </Button>
            <Button disabled={box.working} onClick={() => setAsking(false)}>
              {say('disconnectNo')}
            </Button>
          </div>
          {refusal && <Banner tone="bad">{say(refusal)}</Banner>}
        </section>
      )}
    </>
  );
}
