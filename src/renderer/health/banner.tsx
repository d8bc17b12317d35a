/*
 * Shows a profile's health report as a banner with counts of errors and warnings, until that
 * report is dismissed. Findings told elsewhere are taken out first, and everything after that,
 * from the tone to the text, rests on what remains. A dismissal is kept as the time of the report,
 * both in storage and in the component's state, so a later report shows again. A missing server
 * key adds a button that opens a dialog to set it.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Banner, Button, IconButton } from '../ui/index.ts';
import { readDismissedReportStamp, rememberDismiss } from './dismissals.ts';
import { ServerKeyDialog } from './server-key-dialog.tsx';
import { useHealthReport } from './use-report.ts';
import './health.css';

interface ConfigHealthBannerProps {
  profile?: string;
  /** False while its chat is hidden. */
  active?: boolean;
  onOpenDiagnose?(): void;
  /** The code of a finding that the chat tells by itself. */
  toldBelow?: string;
}

/** Says above a chat that its profile's configuration will make something fail. */
export function ConfigHealthBanner({ profile, ...rest }: ConfigHealthBannerProps) {
  // Another profile is another banner: no reply and no typed key goes over to it.
  const owner = profile || 'default';
  return <ProfileBanner key={owner} profile={owner} {...rest} />;
}

function ProfileBanner({
  profile,
  active = true,
  onOpenDiagnose,
  toldBelow,
}: ConfigHealthBannerProps & { profile: string }) {
  const { t } = useI18n();
  const report = useHealthReport(profile, active);
  // Writing to storage draws nothing anew; this state does, so the banner goes at the click. 0
  // means that nothing was dismissed here.
  const [dismissedHere, setDismissedHere] = useState(0);
  const [settingKey, setSettingKey] = useState(false);

  // Drawn beside the banner and not inside it, so that the dialog stays open when the banner goes,
  // for example because a new report has no findings.
  const dialog = settingKey && <ServerKeyDialog profile={profile} onClose={() => setSettingKey(false)} />;
  const issues = report?.issues.filter(({ code }) => code !== toldBelow) ?? [];
  const errors = issues.filter(({ severity }) => severity === 'error').length;
  const warnings = issues.filter(({ severity }) => severity === 'warning').length;
  const dismissed = Math.max(dismissedHere, readDismissedReportStamp(profile) ?? 0);
  // The report that was dismissed has exactly the stored time, so the comparison is strict: after
  // a dismissal at 1000, a report of 1000 stays away and one of 1001 shows. Findings that are
  // neither errors nor warnings don't raise the banner by themselves.
  const shown = report && errors + warnings > 0 && report.ranAt > dismissed ? report : undefined;
  const lacksKey = shown && issues.some(({ code }) => code === 'EMPTY_API_SERVER_KEY');

  function text(): string {
    // The missing key has a sentence of its own only when it is the sole finding and no error.
    // Otherwise the counts are listed, and a count of zero is left out: 2 errors and 0 warnings
    // name the errors alone.
    if (lacksKey && issues.length === 1 && errors === 0) return t('diagnose.apiKeyBanner.lead');
    const counts = Object.entries({ errors, warnings }).flatMap(([name, count]) =>
      count > 0 ? t(`diagnose.banner.${name}`, { count }) : [],
    );
    return `${t('diagnose.banner.lead')} ${counts.join(', ')}.`;
  }

  function dismiss(ranAt: number): void {
    rememberDismiss(ranAt, profile);
    setDismissedHere(ranAt);
  }

  return (
    <>
      {shown && (
        <Banner
          tone={errors > 0 ? 'bad' : 'warn'}
          className="health-banner"
          actions={
            <>
              {lacksKey && (
                <Button size="small" onClick={() => setSettingKey(true)}>
                  {t('diagnose.apiKeyBanner.setNow')}
                </Button>
              )}
              {onOpenDiagnose && (
                <Button size="small" kind="quiet" onClick={() => onOpenDiagnose()}>
                  {t('diagnose.banner.showDetails')}
                </Button>
              )}
              <IconButton icon="close" label={t('common.dismiss')} onClick={() => dismiss(shown.ranAt)} />
            </>
          }
        >
          {text()}
        </Banner>
      )}
      {dialog}
    </>
  );
}
