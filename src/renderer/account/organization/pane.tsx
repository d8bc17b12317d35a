/*
 * Lays out the current identity, the notices and the lists of identities and invitations, and
 * passes clicks on to a store created for this pane. The store's view flows down into the rows;
 * their callbacks flow back up as calls on the store, which then yields a new view. The same
 * layout serves the settings and the picker after a sign-in: `selection` adds a ticket to switches
 * and changes where going on leads. `mayAct` and `maySwitch` decide from the view which controls
 * are open.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { WorkIdentityTarget } from '../../../shared/organizations/records.ts';
import { joined, useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { useStore } from '../../store.ts';
import { Button, classes, IconButton, KEEPS_FOCUS } from '../../ui/index.ts';
import { usePolling } from '../../use-polling.ts';
import { createIdentities, type IdentitiesView, mayAct, maySwitch } from './identities.ts';
import { StandingNotice, SwitchNotice } from './notice.tsx';
import { InvitationRow, OrgRow, PersonalRow } from './rows.tsx';
import '../account.css';

/**
 * Pause between two looks at a blocked switch, in milliseconds.
 */
const LOOK_AGAIN_MS = 2000;

/** The choice that follows a sign-in. */
interface IdentitySelection {
  /**
   * Goes along with each switch started from the pane, a retry included.
   */
  ticket: string;
  /** Never rejects. */
  onContinue(): Promise<void>;
}

/** The settings' section "organization"; with a selection, the body of the picker. */
export function OrgIdentityPane({ selection }: { selection?: IdentitySelection }) {
  const { t } = useI18n();
  const { closeSettings } = useSettingsModal();
  // The function itself is passed, not its result, so React calls it once per mounted pane and the
  // store survives rerenders.
  const [identities] = useState(createIdentities);
  // What `start` returns is the effect's clean-up and runs when the pane goes.
  useEffect(() => identities.start(), [identities]);
  const view = useStore(identities);
  // A block can end without a click here, for example when a running chat finishes; looking again
  // opens the buttons then.
  usePolling(identities.lookAgain, LOOK_AGAIN_MS, view.identity?.switchBlocked);
  const { identity, orgs, invitations, failedSwitch } = view;
  const isPersonal = identity?.kind === 'personal';
  const switchTo = (target: WorkIdentityTarget) => identities.switchTo(target, selection?.ticket);
  // Serves both "continue" on the personal row and "back" after a failed switch. Without a
  // selection, going on means closing the settings.
  const goOn = () => identities.continueBy(selection?.onContinue ?? closeSettings);

  // The refresh button uses `aria-disabled`, which leaves it focusable and clickable, so its
  // handler has to ask `mayAct` again. Invitations also stay closed while the identity is unknown.
  return (
    <div className={classes('identities', KEEPS_FOCUS)}>
      <div className="identities-head">
        <div className="fill">
          {!view.loading && <CurrentIdentity view={view} />}
          <p className="soft">{joined(t('organization.hint'), t('organization.runs'))}</p>
        </div>
        <IconButton
          icon="refresh"
          label={t('organization.refresh')}
          aria-disabled={!mayAct(view)}
          onClick={() => mayAct(view) && identities.read()}
        />
      </div>
      <SwitchNotice
        view={view}
        onRetry={() => failedSwitch && switchTo(failedSwitch.target)}
        onBack={goOn}
        onReview={identities.review}
      />
      <StandingNotice view={view} onRead={identities.read} />
      <ul className="list">
        <PersonalRow current={isPersonal}>
          {isPersonal && selection && (
            <Button kind="primary" size="small" disabled={!mayAct(view)} onClick={goOn}>
              {t('organization.personal.continue')}
            </Button>
          )}
          {identity?.kind === 'org' && (
            <Button size="small" disabled={!maySwitch(view)} onClick={() => switchTo({ target: 'personal' })}>
              {t('organization.personal.switch')}
            </Button>
          )}
        </PersonalRow>
      </ul>
      <Group
        texts="orgs"
        rows={orgs?.map((org) => (
          <OrgRow
            key={org.orgId}
            org={org}
            current={org.orgId === identity?.orgId}
            disabled={!maySwitch(view)}
            onSwitch={() => switchTo({ target: 'org', orgId: org.orgId })}
          />
        ))}
      />
      <Group
        texts="invitations"
        rows={invitations?.map((invitation) => (
          <InvitationRow
            key={invitation.invitationId}
            invitation={invitation}
            state={view.invitationStates[invitation.invitationId]}
            disabled={!mayAct(view) || !identity}
            onAct={(action) => identities.actOnInvitation(invitation.invitationId, action)}
          />
        ))}
      />
    </div>
  );
}

function CurrentIdentity({ view: { identity, orgs } }: { view: IdentitiesView }) {
  const { t } = useI18n();
  if (!identity) return <p>{t('organization.currentUnknown')}</p>;
  // Finds nothing if the list wasn't read or lacks this organization; the name then falls back to
  // the unnamed text instead of leaving a gap.
  const org = orgs?.find(({ orgId }) => orgId === identity.orgId);
  const name = identity.kind === 'personal' ? t('organization.personal.name') : org?.name;
  return (
    <p>
      {t('organization.current')}
      <strong>
        <bdi>{name ?? t('organization.unnamed')}</bdi>
      </strong>
    </p>
  );
}

/** A list that wasn't read is left out: it must not look empty. */
function Group({ texts, rows }: { texts: 'orgs' | 'invitations'; rows: ReactNode[] | undefined }) {
  const { t } = useI18n();
  // `orgs?.map` yields undefined for an unread list and `[]` for an empty one; the latter keeps
  // its heading and says there are none.
  if (!rows) return null;
  return (
    <section aria-label={t(`organization.${texts}.title`)}>
      <h3>{t(`organization.${texts}.title`)}</h3>
      {rows.length > 0 ? <ul className="list">{rows}</ul> : <p className="soft">{t(`organization.${texts}.none`)}</p>}
    </section>
  );
}
