/*
 * Lays out the form for reaching an engine elsewhere, without knowing what kind of connection it
 * is. The caller supplies the worded texts, the fields as children and the two handlers, and keeps
 * the state; this component only shows it. Submitting goes through `Form` to `onConnect`.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Form, SubmitButton } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

/**
 * All but the texts and fields is gathered in `shown`.
 */
interface ConnectFormProps {
  title: string;
  subtitle: string;
  connectLabel: string;
  /** Something that is needed is still missing. */
  incomplete?: boolean;
  /**
   * Disables only the way back; `incomplete` is what disables the submit button.
   */
  testing?: boolean;
  /**
   * Shown below the buttons as it is, so it must come already worded.
   */
  error?: string;
  onConnect(): Promise<void>;
  onBack(): void;
  /** The fields that tell where the engine is. */
  children: ReactNode;
}

/** The welcome screen's way to an engine on another machine. */
export function ConnectForm({ title, subtitle, connectLabel, children, ...shown }: ConnectFormProps) {
  const { t } = useI18n();
  return (
    <main className="screen">
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{title}</h1>
          <p className="read">{subtitle}</p>
        </header>
        <Form onSubmit={shown.onConnect}>
          {children}
          <div className="do">
            <SubmitButton size="large" disabled={shown.incomplete}>
              {connectLabel}
            </SubmitButton>
            <Button kind="quiet" size="large" disabled={shown.testing} onClick={shown.onBack}>
              {t('common.back')}
            </Button>
          </div>
          {shown.error && (
            <Banner tone="bad" className="lines">
              {shown.error}
            </Banner>
          )}
        </Form>
      </div>
    </main>
  );
}
