/*
 * Shows which version of the application runs and, where the distribution is online, lets the user
 * check for updates and act on them. The card and its details follow the same update store and
 * both put its state through lookOf, so the button, the badge, the note and the label of the
 * progress bar agree. The details are mounted only online, and with them the switch for automatic
 * upgrades.
 */
import { useId } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Badge, Banner, Button, Facts, Progress } from '../../ui/index.ts';
import { lookOf } from '../desktop-update/states.ts';
import { useDesktopUpdate } from '../desktop-update/store.ts';
import { useArtifactDistribution } from '../distribution.ts';
import { Piece } from '../piece.tsx';
import { useSettings } from '../settings-data.ts';
import { StoredSwitch } from '../stored-switch.tsx';

/** The application's version; in the online edition its updates too. */
export function DesktopCard() {
  const { t } = useI18n();
  const { appVersion: version } = useStore(useSettings().about);
  const online = useArtifactDistribution() === 'online';
  // Followed in other editions too, since hooks can't be called conditionally; the result just
  // isn't shown there.
  const updates = useDesktopUpdate();
  const update = useStore(updates);
  // The action decides about the button: 'act' makes it primary and leads to handleDesktopUpdate,
  // another one leads to a check, and none shows it as busy.
  const { button, action, badge, values } = lookOf(update);
  return (
    <Piece
      icon="logo"
      title={t('settings.desktopTitle')}
      note={t('settings.desktopSubtitle')}
      badge={online && badge && <Badge tone={badge.tone}>{t(badge.text)}</Badge>}
      end={
        online && (
          <Button
            kind={action === 'act' ? 'primary' : undefined}
            className="num"
            busy={!action}
            onClick={action === 'act' ? updates.handleDesktopUpdate : updates.checkDesktopUpdate}
          >
            {t(button, values)}
          </Button>
        )
      }
    >
      <Facts
        facts={[
          [t('common.desktop'), version ? t('settings.version', { version }) : <span key="v" className="skeleton" />],
        ]}
      />
      {online && <UpdateDetails />}
    </Piece>
  );
}

/**
 * An error takes the place of the note, so the two don't stand together. The manual download
 * depends on its address alone and can appear beside either.
 */
function UpdateDetails() {
  const { t } = useI18n();
  // Ties the download button to the sentence beside it, so that a screen reader tells both.
  const packageNote = useId();
  const update = useStore(useDesktopUpdate());
  // A download that hasn't told its progress yet counts as 0, so the bar has a number from the
  // start.
  const { state, percent = 0, error, manualDownloadUrl } = update;
  const { button, note, values } = lookOf(update);
  // The bridge also stores the switch below: a write that succeeds resolves to the value asked
  // for, and one that fails stays rejected.
  const api = window.ostrelAPI;
  return (
    <>
      {state === 'downloading' && <Progress label={t(button, values)} value={percent} />}
      {note && !error && <Banner tone={state === 'check-failed' ? 'warn' : 'info'}>{t(note)}</Banner>}
      {error && (
        <Banner tone="bad" className="outcome">
          {error}
        </Banner>
      )}
      {manualDownloadUrl && (
        <div className="ends">
          <Button icon="download" aria-describedby={packageNote} onClick={() => api.openExternal(manualDownloadUrl)}>
            {t('settings.desktopManualArm64Download')}
          </Button>
          <span id={packageNote} className="note soft">
            {t('settingsPanes.armPackage')}
          </span>
        </div>
      )}
      <StoredSwitch
        label={t('settings.autoUpgradeDesktop')}
        help={t('settingsPanes.autoUpgradeHint')}
        failure={t('settingsPanes.notSaved')}
        read={() => api.getAutoUpgradeEnabled()}
        write={(on) => api.setAutoUpgradeEnabled(on).then(() => on)}
      />
    </>
  );
}
