/*
 * Shows a single account entry in the sidebar and opens the matching settings on a click. The
 * account's state is read through a hook and checked in a fixed order: a login to renew, then an
 * organization, then the personal account with its balance or standing. Each case fills the same
 * `Entry`, which draws either a full row or a lone icon button.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../i18n/index.ts';
import { useSettingsModal } from '../settings/index.ts';
import { Button, Icon, type IconName } from '../ui/index.ts';
import { useAccountRead } from './account-store.ts';
import { balanceText } from './balance.ts';
import './account.css';

interface EntryProps {
  region: string;
  icon: IconName;
  caption?: string;
  value: string;
  /**
   * Replaces caption and value as the spoken name, and in compact form as the tip too.
   */
  name?: string;
  compact: boolean;
  onOpen(): void;
  children?: ReactNode;
}

function Entry({ region, icon, caption, value, name, compact, onOpen, children }: EntryProps) {
  // With caption "Balance" and value "5" this gives "Balance 5"; a missing caption leaves no
  // leading space.
  const whole = name ?? [caption, value].filter(Boolean).join(' ');
  // Only the icon fits here, so the text moves into label and tip, and `children` such as the
  // retry button are left out.
  if (compact) {
    return (
      <button type="button" className="row" aria-label={whole} data-tip={whole} onClick={onOpen}>
        <Icon name={icon} />
      </button>
    );
  }
  return (
    <section className="row sidebar-account" aria-label={region}>
      <Icon name={icon} />
      <button type="button" className="hit fill cut" aria-label={name} onClick={onOpen}>
        {caption && <span className="soft">{caption} </span>}
        <bdi aria-live="polite">{value}</bdi>
      </button>
      {children}
    </section>
  );
}

/** At the foot of the sidebar: the balance, or the organisation that pays. */
export function SidebarAccount({ profile, compact = false }: { profile: string; compact?: boolean }) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const { identity, organizationName, status, balanceYuan, refresh } = useAccountRead();

  // Comes before the organization, so a login to renew is shown even if an organization is the
  // current identity.
  if (status?.signInAgain) {
    return (
      <Entry
        region={t('navigation.account')}
        icon="user"
        value={t('navigation.accountSignInAgain')}
        compact={compact}
        onOpen={() => openSettings('account', { profile })}
      />
    );
  }
  if (identity?.kind === 'org') {
    // The organization stays recognizable as such while its name is missing.
    const name = organizationName ?? t('settings.account.org.nameUnconfirmed');
    return (
      <Entry
        region={t('settings.account.org.region')}
        icon="building"
        value={name}
        name={t('settings.account.org.currentNamed', { name })}
        compact={compact}
        onOpen={() => openSettings('organization', { profile })}
      />
    );
  }

  const authenticated = status?.available && status.loggedIn && status.account !== undefined;
  // `restart-required` is the one error that doesn't make the account count as unavailable.
  const unknown = !status?.available || (status.error !== undefined && status.error !== 'restart-required');
  // Used only when not authenticated. No status yet means loading; a status with `available` false
  // means unavailable; available, without an error and not logged in, it asks to sign in.
  const standing = !status ? 'accountLoading' : unknown ? 'accountUnavailable' : 'accountSignIn';
  // A null balance swaps the top-up button for retry. A status error offers retry as well, even
  // beside a known balance.
  return (
    <Entry
      region={t('navigation.account')}
      icon={authenticated ? 'wallet' : 'user'}
      caption={authenticated ? t('settings.account.balanceLabel') : undefined}
      value={authenticated ? balanceText(balanceYuan, t) : t(`navigation.${standing}`)}
      compact={compact}
      onOpen={() => openSettings('account', { profile })}
    >
      {authenticated && balanceYuan !== null && (
        <Button kind="quiet" size="small" onClick={() => openSettings('account', { profile, accountView: 'recharge' })}>
          {t('settings.account.rechargeBtn')}
        </Button>
      )}
      {(status?.error || (authenticated && balanceYuan === null)) && (
        <Button kind="quiet" size="small" aria-label={t('navigation.retryAccount')} onClick={refresh}>
          {t('common.retry')}
        </Button>
      )}
    </Entry>
  );
}
