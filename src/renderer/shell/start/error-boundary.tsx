import { Component, type ReactNode } from 'react';
import { t } from '../../i18n/index.ts';
import { Button, Icon } from '../../ui/index.ts';

/** Stands in for a screen that failed to draw, and lets the user start it anew. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <main className="screen">
        <div className="empty" role="alert">
          <Icon name="alert" size={28} />
          <strong>{t('common.errorTitle')}</strong>
          {t('common.errorMessage')}
          <Button onClick={() => this.setState({ failed: false })}>{t('common.tryAgain')}</Button>
        </div>
      </main>
    );
  }
}
