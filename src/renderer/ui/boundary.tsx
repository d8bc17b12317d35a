import type { ReactNode } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button } from './button.tsx';
import { ErrorBoundary } from './error-boundary.tsx';
import { Empty, LoadFailure } from './feedback.tsx';

/** In place of something that failed to draw. */
export function DrawingFailure({ again }: { again(): void }) {
  const { t } = useI18n();
  return (
    <div className="failure" role="alert">
      <Empty icon="alert" title={t('common.errorTitle')}>
        {t('common.errorMessage')}
        <Button onClick={() => again()}>{t('common.tryAgain')}</Button>
      </Empty>
    </div>
  );
}

interface BoundaryProps {
  /** For a bar or a column: a failure is then one line, in a box of this class that holds the children's place. */
  slim?: string;
  children: ReactNode;
}

/** If its children fail to draw, it says so in their place and offers another try. All around it goes on. */
export function Boundary({ slim, children }: BoundaryProps) {
  const { t } = useI18n();
  const fallback = (again: () => void) =>
    slim ? (
      <div className={slim}>
        <LoadFailure onRetry={again}>{t('common.errorTitle')}</LoadFailure>
      </div>
    ) : (
      <DrawingFailure again={again} />
    );
  return <ErrorBoundary fallback={fallback}>{children}</ErrorBoundary>;
}
