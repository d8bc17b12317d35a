/*
 * Draws a banner worded by the cause of software rendering, and nothing while no cause is known.
 * Its restart goes through `mayQuit`, and a refusal there leaves the GPU setting alone.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { mayQuit } from '../quitting/index.ts';
import { Banner, Button } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';

const NOTICES = {
  crash: 'office.softwareRenderingNotice',
  environment: 'office.softwareRenderingEnvNotice',
  preference: 'office.softwareRenderingPrefNotice',
} as const;

async function restart(): Promise<void> {
  if (await mayQuit('restart')) await window.ostrelAPI.reenableGpu();
}

/**
 * Stands outside the component because `useReading` builds a new `reload` whenever this function
 * changes, and one made while rendering would change each time.
 */
const readGpuStatus = () => window.ostrelAPI.getGpuStatus();

/** Says why the office is slow in a run without hardware acceleration. */
export function SoftwareRenderingNotice() {
  const { t } = useI18n();
  const cause = useReading(readGpuStatus).value?.offBecause;
  // Lives only as long as the component; a new mount starts undismissed.
  const [dismissed, setDismissed] = useState(false);
  if (!cause || dismissed) return null;
  return (
    <Banner
      tone="warn"
      actions={
        <>
          {/* The next run would inherit the variable */}
          {cause !== 'environment' && <Button onClick={restart}>{t('office.reenableGpu')}</Button>}
          <Button onClick={() => setDismissed(true)}>{t('office.dismissNotice')}</Button>
        </>
      }
    >
      {t(NOTICES[cause])}
    </Banner>
  );
}
