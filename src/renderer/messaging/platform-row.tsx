/*
 * Shows one platform as a list row with its state, its problems, the buttons that open its dialogs
 * and the switch that turns it on or off. What is displayed is derived from the platform record on
 * each render. The row itself holds just the position a running toggle asks for and the error of
 * the last toggle. Dialogs are left to the owner, which is told through `onOpen` which kind to
 * show.
 */
import { useState } from 'react';
import { API_SERVER, isMessenger } from '../../shared/messaging/catalog.ts';
import { allowList, type MessagingPlatform, platformStatus } from '../../shared/messaging/records.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { useI18n } from '../i18n/index.ts';
import { Badge, Button, Switch } from '../ui/index.ts';
import { failureText, platformDescription, platformName, variableLabel } from './words.ts';

export type PlatformDialogKind = 'settings' | 'sign-in' | 'pairing';

interface PlatformRowProps {
  platform: MessagingPlatform;
  /** Contacts are paired on this machine only. */
  isLocal: boolean;
  setEnabled(enabled: boolean): Promise<void>;
  onOpen(kind: PlatformDialogKind): void;
}

export function PlatformRow({ platform, isLocal, setEnabled, onOpen }: PlatformRowProps) {
  const { t } = useI18n();
  // The position asked for while a toggle is running, otherwise undefined. The switch shows it in
  // place of the record's state, so it moves at once and falls back to the record afterwards.
  const [wanted, setWanted] = useState<boolean>();
  const [error, setError] = useState('');
  const { id, configured } = platform;
  const name = platformName(platform, t);
  const status = platformStatus(platform);
  // Pairing needs a messenger that is both set up and turned on. Locally this brings the pairing
  // button; elsewhere it brings a note, provided the platform has an allow list variable.
  const pairs = configured && platform.enabled && isMessenger(id);
  const { variable: allowed } = allowList(platform);
  const missing = platform.env_vars.filter((it) => it.required && !it.is_set);
  // Some variable is set, but a required one isn't. With two required variables and one of them
  // set, the row warns about the other; with none set it stays quiet, as setup hasn't begun.
  const isHalfSetUp = !configured && missing.length > 0 && platform.env_vars.some((it) => it.is_set);
  // An error from the user's own toggle goes before the one that the platform reports.
  const problem = error || (status === 'error' && platform.error_message);

  async function toggle(enabled: boolean) {
    // A second click while a toggle runs is dropped, so two requests from this row never overlap.
    if (wanted !== undefined) return;
    setError('');
    // Turns the busy flag into the switch's position: the wanted state while busy, then undefined,
    // which hands the switch back to the record, also after a failure.
    const mark = (busy: boolean) => setWanted(busy ? enabled : undefined);
    await whileBusy(mark, () => setEnabled(enabled)).catch((failure) => setError(failureText(failure, t)));
  }

  return (
    <li className="row still">
      <span className="tile" aria-hidden>
        {name.charAt(0)}
      </span>
      <span className="fill">
        {name}{' '}
        {(configured || isHalfSetUp) && (
          <Badge tone={status === 'connected' ? 'ok' : status === 'error' ? 'bad' : undefined}>
            {t(`gateway.states.${status}`)}
          </Badge>
        )}
        <span className={problem ? 'note bad' : 'note soft'}>{problem || platformDescription(platform, t)}</span>
        {isHalfSetUp && (
          <span className="note warn">
            {t('gateway.missing', { fields: missing.map((it) => variableLabel(it, t)).join(', ') })}
          </span>
        )}
        {(status === 'configured' || (status === 'ready' && isMessenger(id))) && (
          <span className="note warn">{t(`gateway.tested.${status}`)}</span>
        )}
        {!isLocal && pairs && allowed && (
          <span className="note soft">{t('gateway.pairing.notOverSsh', { field: variableLabel(allowed, t) })}</span>
        )}
      </span>
      {id === 'weixin' && status !== 'connected' && (
        <Button size="small" icon="qr" onClick={() => onOpen('sign-in')}>
          {t('gateway.scan')}
        </Button>
      )}
      {isLocal && pairs && (
        <Button size="small" data-tip={t('gateway.pairing.approveTooltip')} onClick={() => onOpen('pairing')}>
          {t('gateway.pairing.title')}
        </Button>
      )}
      <Button size="small" kind="quiet" onClick={() => onOpen('settings')}>
        {t('gateway.configure')}
      </Button>
      <Switch
        aria-label={`${t('gateway.enablePlatform')}: ${name}`}
        data-tip={id === API_SERVER ? t('gateway.apiServerRequired') : configured ? undefined : t('gateway.setupFirst')}
        checked={wanted ?? platform.enabled}
        disabled={id === API_SERVER || !(configured || platform.enabled)}
        onChange={toggle}
      />
    </li>
  );
}
