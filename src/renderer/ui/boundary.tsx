import type { ReactNode } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';
import { ErrorBoundary } from './error-boundary.tsx';
import { Empty } from './feedback.tsx';

/** In place of something that failed to draw. */
function DrawingFailure({ again }: { again(): void }) {
  const { t } = useI18n();
  return (
    <div className="failure" role="alert">
      <Empty icon="alert" title={t('common.errorTitle')}>
        {t('common.errorMessage')}
        <Button onClick={again}>{t('common.tryAgain')}</Button>
      </Empty>
    </div>
  );
}

/** If its children fail to draw, it says so in their place and offers another try. All around it goes on. */
export function Boundary({ children }: { children: ReactNode }) {
  return <ErrorBoundary fallback={(again) => <DrawingFailure again={again} />}>{children}</ErrorBoundary>;
}
