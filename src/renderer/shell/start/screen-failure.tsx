/*
 * Shows a general error message as an alert, with a button that calls `again`; what trying again
 * does is up to the caller.
 */
import { useI18n } from '../../i18n/index.ts';
import { Button, Empty } from '../../ui/index.ts';

/** In place of a screen that failed to draw. */
export function ScreenFailure({ again }: { again(): void }) {
  const { t } = useI18n();
  return (
    <main className="screen">
      <div role="alert">
        <Empty icon="alert" title={t('common.errorTitle')}>
          {t('common.errorMessage')}
          <Button onClick={again}>{t('common.tryAgain')}</Button>
        </Empty>
      </div>
    </main>
  );
}
