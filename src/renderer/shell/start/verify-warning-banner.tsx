/*
 * Shows a warning banner for one failure of the local engine, in one of two layouts. If the
 * failure names a ruined store, the ways on are importing a backup and showing that path;
 * otherwise they are the self-check, the log and a reinstallation. Nothing is kept here: failure
 * and check result arrive in `recovery`, while reinstalling and dismissing are handed back to the
 * caller.
 */
import { BackendStartupDiagnosis } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import type { BackendRecovery } from './use-backend-recovery.ts';

interface VerifyWarningBannerProps {
  recovery: BackendRecovery;
  onReinstall(): void;
  onDismiss(): void;
}

/** Above the main screen after the local engine failed to start: what is known of the cause, and the ways on. */
export function VerifyWarningBanner({
  recovery: { failure, state },
  onReinstall,
  onDismiss,
}: VerifyWarningBannerProps) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const { reason, logPath, ruinedStore, profileId: profile } = failure;
  // A path that can't be shown is ignored, so a click leaves no unhandled rejection and the banner
  // stays as it was.
  const show = (path: string) => window.ostrelAPI.showFileInFolder(path).catch(() => {}); // the other ways remain
  const dismiss = (
    <Button kind="quiet" onClick={onDismiss}>
      {t('errors.verifyDismiss')}
    </Button>
  );
  // No new installation mends that.
  if (ruinedStore) {
    // A ruined store wins over all else: `reason`, `logPath` and `state` are not shown then, even
    // if they are set.
    return (
      <Banner
        tone="warn"
        className="announcement engine-warning"
        actions={
          <div className="do">
            <Button onClick={() => openSettings('data', { profile })}>{t('settings.importBackup')}</Button>
            <Button onClick={() => show(ruinedStore)}>{t('errors.ruinedStore.show')}</Button>
            {dismiss}
          </div>
        }
      >
        <strong>{t('errors.ruinedStore.title')}</strong>
        <p>{t('errors.ruinedStore.text')}</p>
      </Banner>
    );
  }
  // Reinstalling depends on `actualStartupFailure` alone, not on `state`. 'checking' and
  // 'unconfirmed' look alike; only 'missing' adds its sentence.
  return (
    <Banner
      tone="warn"
      className="announcement engine-warning"
      actions={
        <div className="do">
          <Button onClick={() => openSettings('backend-diagnostics', { profile })}>
            {t('settings.backendSelfCheck.open')}
          </Button>
          {logPath && <Button onClick={() => show(logPath)}>{t('errors.backendOpenLog')}</Button>}
          {failure.actualStartupFailure && <Button onClick={onReinstall}>{t('errors.verifyReinstall')}</Button>}
          {dismiss}
        </div>
      }
    >
      <strong>{t('settings.backendSelfCheck.startFailed')}</strong>
      {reason && (
        <p className="soft">
          <bdi>{reason}</bdi>
        </p>
      )}
      {state === 'missing' && <p>{t('errors.backendMissingComponents')}</p>}
      <BackendStartupDiagnosis />
    </Banner>
  );
}
