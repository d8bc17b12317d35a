/*
 * Lets the user approve a pairing code for one platform and revoke contacts that were approved
 * before. Both lists come from `refresh`, which runs by polling and after each action. Approving
 * and revoking go through `alone`, so one doesn't start while another is under way. Failed
 * requests are turned into replies with `ok: false`, so that refusals and rejections take the same
 * path. Errors of the lists and of the actions are kept apart, because a refresh follows each
 * action.
 */
import { useState } from 'react';
import type { ApprovedContact, PairingRequest } from '../../shared/messaging/records.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Dialog, Field, Form, Input, KEEPS_FOCUS } from '../ui/index.ts';
import { useLatest } from '../use-latest.ts';
import { usePolling } from '../use-polling.ts';
import { endDelivery } from './end-delivery.ts';

const PAIRING_REFRESH_MS = 10_000;
/**
 * Only these refusals have a translation; others are shown as they come.
 */
const REFUSALS: Record<string, string> = {
  'locked-out': 'gateway.pairing.lockedOut',
  'invalid-or-expired-code': 'gateway.pairing.invalidCode',
};

/**
 * With `||` an empty name falls back to the id, too.
 */
const nameOf = (contact: ApprovedContact) => contact.user_name || contact.user_id;
const refused = (failure: unknown) => ({ ok: false as const, error: refusalOf(failure) });

export function PairingApprovalModal({
  platform,
  name,
  profile,
  onClose,
}: {
  platform: string;
  /** The platform's, in the user's language. */
  name: string;
  profile: string;
  onClose(): void;
}) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  /** Both absent until they were read. */
  const [pending, setPending] = useState<PairingRequest[]>();
  const [approved, setApproved] = useState<ApprovedContact[]>();
  const [code, setCode] = useState('');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  // Set anew by each refresh. In `error` it would wipe out the message of the action that has just
  // failed.
  const [listError, setListError] = useState('');
  const [lastApproved, setLastApproved] = useState('');
  const begin = useLatest();

  // The lists are judged separately: if one can't be read, it keeps its last content while the
  // other is updated. An answer that a later call has overtaken is dropped whole.
  async function refresh() {
    const isNewest = begin();
    const [waiting, letIn] = await Promise.all([
      api.listPendingPairings(profile).catch(refused),
      api.listApprovedPairings(profile).catch(refused),
    ]);
    if (!isNewest()) return;
    if (waiting.ok) setPending(waiting.pending.filter((it) => it.platform === platform));
    // If both failed, only the first message is kept, that of the pending list.
    const [failed] = [waiting, letIn].flatMap((reply) => (reply.ok ? [] : reply.error));
    setListError(failed ?? '');
    if (letIn.ok) setApproved(letIn.approved.filter((it) => it.platform === platform));
  }
  usePolling(refresh, PAIRING_REFRESH_MS);

  // A call while busy does nothing. The messages of the last action are cleared first, and the
  // refresh belongs to the busy time, so the buttons come back with the new lists.
  async function alone(action: () => Promise<void>) {
    if (busy) return;
    setError('');
    setLastApproved('');
    await whileBusy(setBusy, () => action().then(refresh));
  }

  // Enter in the form leads here even when the button is disabled, so a code of nothing but spaces
  // is turned away here as well.
  const onApprove = () =>
    code.trim() &&
    alone(async () => {
      // Typing " ab12 " sends "AB12".
      const reply = await api.approvePairing(platform, code.trim().toUpperCase(), profile).catch(refused);
      if (!reply.ok) {
        const known = REFUSALS[reply.error];
        // Returns before the code is cleared, so a mistyped one can be corrected in place.
        return setError(known ? t(known) : reply.error);
      }
      setLastApproved(nameOf(reply.approved));
      setCode('');
    });

  // Deliveries are ended only after a contact was really revoked. If nobody was found to revoke,
  // that is told instead. If ending the deliveries fails, the error is shown but the revocation
  // stands.
  const onRevoke = ({ user_id }: ApprovedContact) =>
    alone(async () => {
      const reply = await api.revokePairing(platform, user_id, profile).catch(refused);
      if (!reply.ok) setError(reply.error);
      else if (!reply.revoked) setError(t('gateway.pairing.revokeMissed'));
      else await endDelivery(platform, [user_id], profile).catch((failure) => setError(refusalOf(failure)));
    });

  // An absent list reads as loading only while there is no list error; an empty one shows (0) and
  // its own sentence.
  const heading = (title: string, empty: string, list?: readonly unknown[]) => (
    <>
      <h3>
        {title} {list && `(${list.length})`}
      </h3>
      {!list && !listError && (
        <p className="soft" role="status">
          {t('common.loading')}
        </p>
      )}
      {list?.length === 0 && <p className="soft">{empty}</p>}
    </>
  );
  // The code is read-only during an action, so clearing it after an approval can't swallow newly
  // typed text. An error of the lists waits behind one of an action, and the two aren't shown
  // together.
  return (
    <Dialog
      open
      className="pairing"
      title={`${t('gateway.pairing.title')} · ${name}`}
      closeLabel={t('common.close')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.close')}</Button>
          <Button kind="primary" busy={busy} disabled={!code.trim()} onClick={onApprove}>
            {t('gateway.pairing.approve')}
          </Button>
        </>
      }
    >
      <p className="soft">{t('gateway.pairing.intro')}</p>
      <section>
        {heading(t('gateway.pairing.pendingTitle'), t('gateway.pairing.pendingEmpty'), pending)}
        {pending?.map((request) => (
          <div key={request.user_id + request.code} className="row still">
            <bdi className="fill cut">{nameOf(request)}</bdi>
            <span className="note faint">{t('gateway.pairing.ageMinutes', { count: request.age_minutes })}</span>
          </div>
        ))}
      </section>
      <section className={KEEPS_FOCUS}>
        {heading(t('gateway.pairing.approvedTitle'), t('gateway.pairing.approvedEmpty'), approved)}
        {approved?.map((contact) => (
          <div key={contact.user_id} className="row still">
            <bdi className="fill cut">{nameOf(contact)}</bdi>
            <Button size="small" kind="quiet" disabled={busy} onClick={() => onRevoke(contact)}>
              {t('gateway.pairing.revoke')}
            </Button>
          </div>
        ))}
      </section>
      <Form onSubmit={onApprove}>
        <Field label={t('gateway.pairing.codeLabel')}>
          <Input
            className="code"
            value={code}
            readOnly={busy}
            placeholder={t('gateway.pairing.codePlaceholder')}
            onChange={(event) => setCode(event.target.value)}
          />
        </Field>
      </Form>
      {lastApproved && (
        <Banner tone="ok" reveal>
          {t('gateway.pairing.approvedOk', { name: lastApproved })}
        </Banner>
      )}
      {error && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      {listError && !error && <Banner tone="bad">{listError}</Banner>}
    </Dialog>
  );
}
