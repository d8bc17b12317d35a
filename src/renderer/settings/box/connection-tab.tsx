/*
 * Shows the connected box, the boxes a search has found, and the ways to search, type an address
 * or disconnect. The requests in the tab's own buttons go through box.action, whose result is
 * spread onto the button or called by the form. The address form and the disconnect question share
 * one state, so opening one closes the other. When the shown profile isn't the engine's active
 * one, a banner offers to switch.
 */
import { useEffect, useRef, useState } from 'react';
import { whileBusy } from '../../../shared/while-busy.ts';
import { switchEngineTo } from '../../agents/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, Form, Input, SubmitButton } from '../../ui/index.ts';
import { ConnectedDevice, FoundDevice } from './device.tsx';
import type { Box } from './use-box.ts';
import { useWords } from './words.ts';

export function ConnectionTab({ box }: { box: Box }) {
  const { say, failure } = useWords();
  const [opened, open] = useState<'address' | 'disconnect'>();
  const disconnectButton = useRef<HTMLButtonElement>(null);
  const { snapshot, discoveredBoxes = [], searchCode, phase, contextId, connectedSerial } = box.status;
  // Without a snapshot the serial number comes from the status, so the disconnect button can still
  // be offered. The question itself also needs a contextId, because the request names both.
  const serial = snapshot?.box.serialNumber ?? connectedSerial;
  // Gives a button its expanded state and its click. Clicking the button of the open part closes
  // it: with "address" open, "address" sets undefined, while "disconnect" replaces it.
  const opens = (part: typeof opened) => ({
    'aria-expanded': opened === part,
    onClick: () => open(opened === part ? undefined : part),
  });
  // The question takes the focus when it opens and loses it when it is removed, so the focus goes
  // back to the button that opened it.
  function closeQuestion(): void {
    open(undefined);
    disconnectButton.current?.focus();
  }
  return (
    <div className="stack">
      {snapshot ? (
        <ul className="list">
          <ConnectedDevice box={box} snapshot={snapshot} />
        </ul>
      ) : (
        <div>
          {!box.working && <strong>{say(phase === 'failed' ? 'connectFailed' : 'notConnectedYet')}</strong>}
          <p className="soft">{say('first')}</p>
        </div>
      )}
      {discoveredBoxes.length > 0 && (
        <section className="stack" aria-label={say('found')}>
          <div>
            <h3>{say('found')}</h3>
            {discoveredBoxes.length > 1 && <p className="soft">{say('several')}</p>}
          </div>
          <ul className="list">
            {discoveredBoxes.map((found) => (
              <FoundDevice key={`${found.serialNumber} ${found.address}`} box={box} found={found} />
            ))}
          </ul>
        </section>
      )}
      {searchCode && !box.working && (
        <Banner>{searchCode === 'box-unreachable' ? say('noneFound') : failure(searchCode, 'noneFound')}</Banner>
      )}
      {!box.sameProfile && <OtherProfile profile={box.profile} />}
      <div className="ends">
        <Button icon="search" {...box.action('find', () => window.ostrelAPI.discoverIntranet())}>
          {say('rediscover')}
        </Button>
        <Button kind="quiet" icon="link" {...opens('address')}>
          {say('typeAddress')}
        </Button>
        <span className="fill" />
        {serial && (
          <Button ref={disconnectButton} kind="quiet" disabled={box.locked} {...opens('disconnect')}>
            {say('disconnect')}
          </Button>
        )}
      </div>
      {opened === 'address' && <AddressForm box={box} />}
      {opened === 'disconnect' && serial && contextId && (
        <DisconnectQuestion box={box} contextId={contextId} serial={serial} onClose={closeQuestion} />
      )}
    </div>
  );
}

/** The profile whose tab is in front needn't be the engine's active one, and a box belongs to that. */
function OtherProfile({ profile }: { profile: string }) {
  const { t } = useI18n();
  const { say } = useWords();
  const [switching, setSwitching] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  // switchEngineTo resolves to the text of a refusal, or to undefined, which clears an earlier
  // one. The banner itself goes when the parent finds box.sameProfile true.
  const change = async () => setRefusal(await switchEngineTo(profile));
  const button = (
    <Button size="small" busy={switching} onClick={() => whileBusy(setSwitching, change)}>
      {t('agents.switchProfile')}
    </Button>
  );
  return <Banner actions={button}>{refusal ?? say('otherProfile')}</Banner>;
}

function AddressForm({ box }: { box: Box }) {
  const { say } = useWords();
  const [address, setAddress] = useState('');
  // The text as it was typed when the check started, untrimmed, so that it can be compared with
  // the field as it stands.
  const [asked, setAsked] = useState<string>();
  const check = box.action('address', () => {
    setAsked(address);
    return window.ostrelAPI.discoverIntranet(address.trim());
  });
  const isRefused = box.addressRefused && address === asked;
  // The submit handler tests the lock and the blank text itself and doesn't rely on the disabled
  // button alone.
  return (
    <Form onSubmit={() => !box.locked && address.trim() && check.onClick()}>
      <Field label={say('address')} error={isRefused && say('error.invalid-address')}>
        <Input
          autoFocus
          dir="ltr"
          placeholder="http://192.168.1.20:18500/downloads"
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
      </Field>
      <div className="ends">
        <SubmitButton disabled={check.disabled || !address.trim()}>{say('checkAddress')}</SubmitButton>
      </div>
    </Form>
  );
}

/**
 * The parent renders the question only when contextId and serial are both set, so neither needs a
 * check here.
 */
interface DisconnectQuestionProps {
  box: Box;
  contextId: string;
  serial: string;
  onClose(): void;
}

function DisconnectQuestion({ box, contextId, serial, onClose }: DisconnectQuestionProps) {
  const { say } = useWords();
  // Holds the key of a phrase, which say() turns into text below; OtherProfile's refusal is text
  // already.
  const [refusal, setRefusal] = useState('');
  const question = useRef<HTMLElement>(null);
  // It opens at the foot of the pane, and grows by its refusal.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the refusal changes its height.
  useEffect(() => void question.current?.scrollIntoView({ block: 'nearest' }), [refusal]);
  // An earlier refusal is cleared first, so a second try doesn't show the old answer while it
  // runs.
  const disconnect = box.action('disconnect', async () => {
    setRefusal('');
    const reply = await window.ostrelAPI.disconnectIntranet(contextId, serial).catch(() => undefined); // Said below.
    // A call that threw has no reply and counts as failed. A reply that isn't ok tells a busy
    // runtime, which may be worth another try, from other refusals; the question stays open for
    // both.
    if (!reply) setRefusal('disconnectFailed');
    else if (reply.ok) onClose();
    else setRefusal(['runtime-busy', 'busy'].includes(reply.code) ? 'disconnectBusy' : 'disconnectRefused');
    // The reply's status goes back through box.action after a refusal too. It is undefined when
    // the call threw.
    return reply?.status;
  });
  return (
    <section ref={question} className="stack parting" aria-label={say('disconnectTitle')}>
      <p>{say('disconnectHint')}</p>
      {refusal && <Banner tone="bad">{say(refusal)}</Banner>}
      <div className="ends">
        <Button autoFocus disabled={box.working} onClick={onClose}>
          {say('disconnectNo')}
        </Button>
        <Button kind="danger" {...disconnect}>
          {say('disconnectYes')}
        </Button>
      </div>
    </section>
  );
}
