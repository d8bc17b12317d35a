/*
 * Draws the rows of the identity pane: the personal identity, an organization, an invitation. They
 * share one layout, in which a tile and a name with notes come first and badges or buttons follow.
 * The rows keep no state: whether something is current, disabled or already answered comes in
 * through props, and clicks go out through callbacks.
 */
import type { ReactNode } from 'react';
import type { OrgInvitation, OrgMembership } from '../../../shared/organizations/records.ts';
import { describeOrgReasons } from '../../../shared/organizations/refusals.ts';
import { useI18n } from '../../i18n/index.ts';
import { formatMoment } from '../../moment.ts';
import { Badge, Button, classes, Icon, ProfileAvatar } from '../../ui/index.ts';
import type { InvitationAction, InvitationState } from './identities.ts';

interface RowProps {
  /** An organisation's initial otherwise. */
  tile?: ReactNode;
  /**
   * Shown in the row and, without a `tile`, also given to the avatar.
   */
  name: string;
  notes: ReactNode;
  children?: ReactNode;
}

/**
 * `bdi` isolates the name, so one written right to left doesn't reorder the text around it.
 */
function Row({ tile, name, notes, children }: RowProps) {
  return (
    <li className="row still">
      {tile ?? <ProfileAvatar name={name} size={36} />}
      <span className="fill">
        <bdi>{name}</bdi>
        {notes}
      </span>
      {children}
    </li>
  );
}

function CurrentBadge() {
  const { t } = useI18n();
  return (
    <Badge tone="accent">
      <Icon name="check" />
      {t('organization.currentBadge')}
    </Badge>
  );
}

/**
 * The children follow the badge rather than replace it, so a current identity can still carry a
 * button.
 */
export function PersonalRow({ current, children }: { current: boolean; children: ReactNode }) {
  const { t } = useI18n();
  return (
    <Row
      tile={
        <span className="tile large">
          <Icon name="user" />
        </span>
      }
      name={t('organization.personal.name')}
      notes={<span className="note soft">{t('organization.personal.hint')}</span>}
    >
      {current && <CurrentBadge />}
      {children}
    </Row>
  );
}

interface OrgRowProps {
  org: OrgMembership;
  current: boolean;
  /**
   * The pane's reason to close the button; the row adds its own, a membership without access.
   */
  disabled: boolean;
  onSwitch(): void;
}

export function OrgRow({ org: { name, role, access }, current, disabled, onSwitch }: OrgRowProps) {
  const { t } = useI18n();
  // Empty parts are dropped, so a role without reasons stands alone, with no separator trailing
  // it.
  const note = [t(`organization.roles.${role}`), describeOrgReasons(access.reasons, t)].filter(Boolean).join(' · ');
  return (
    <Row name={name} notes={<span className="note soft">{note}</span>}>
      {current ? (
        <CurrentBadge />
      ) : (
        <Button
          size="small"
          aria-label={t('organization.orgs.switchNamed', { name })}
          disabled={disabled || !access.ok}
          onClick={onSwitch}
        >
          {t('organization.orgs.switch')}
        </Button>
      )}
    </Row>
  );
}

interface InvitationRowProps {
  invitation: OrgInvitation;
  /**
   * Undefined until the invitation has been acted on.
   */
  state: InvitationState | undefined;
  disabled: boolean;
  onAct(action: InvitationAction): void;
}

export function InvitationRow({ invitation, state, disabled, onAct }: InvitationRowProps) {
  const { t, locale } = useI18n();
  const { orgName, canUse, expiresAt } = invitation;
  // Needs `||`, not `??`: a name of one space trims to an empty string, which `??` would keep.
  const name = orgName.trim() || t('organization.invitations.unnamed');
  const time = formatMoment(expiresAt, locale);
  // The type parameter keeps the key's literal type, so `t` receives an exact key and not just a
  // string.
  const text = <Key extends string>(key: Key) => t(`organization.invitations.${key}`, { name, time });
  // An unanswered invitation can be declined or accepted. With `unknown` the answer may have
  // arrived, so it can only be queried, not sent twice. Other states are final here and offer
  // nothing.
  const actions: InvitationAction[] =
    state === undefined ? ['decline', 'accept'] : state === 'unknown' ? ['query'] : [];
  // The status element is there even while empty, since screen readers announce changes in a live
  // region that already exists. `expired` and `revoked` share one text.
  const notes = (
    <>
      <span className="note soft">
        {text(canUse ? 'withGrant' : 'withoutGrant')} · {text('until')}
      </span>
      <span className={classes('note', state === 'unknown' && 'warn')} role="status">
        {state && text(state === 'expired' || state === 'revoked' ? 'lapsed' : state)}
      </span>
    </>
  );
  return (
    <Row name={name} notes={notes}>
      {actions.map((action) => (
        <Button
          key={action}
          size="small"
          kind={action === 'decline' ? 'quiet' : undefined}
          aria-label={text(`${action}Named`)}
          disabled={disabled}
          onClick={() => onAct(action)}
        >
          {text(action)}
        </Button>
      ))}
    </Row>
  );
}
