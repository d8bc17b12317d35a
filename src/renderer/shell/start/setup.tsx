import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { lacksKey, RouteFields, RouteNotice, showsAddress, useRouteEditor } from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, Form, LoadFailure, SubmitButton } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

export interface SetupProps {
  profile: string;
  /** A route is in force, with the key that it needs; or the user goes on without one. */
  onComplete(): void;
}

/** Shown when the engine is there but has nobody to ask: a provider, its key or address, a model. */
export default function Setup({ profile, onComplete }: SetupProps) {
  const { t } = useI18n();
  const editor = useRouteEditor({ profile });
  const { status, committing, draft } = useStore(editor.state);
  const [isRefused, setIsRefused] = useState(false);

  async function save(): Promise<void> {
    const variable = showsAddress(draft) ? '' : editor.keyVariable();
    const isKeyless = variable !== '' && !editor.keys.values.get()[variable]?.trim();
    setIsRefused(isKeyless);
    if (isKeyless || !(await editor.completeModelEdit())) return;
    if (await lacksKey(profile))
      setIsRefused(true); // Only the main process can tell whether an address needs one.
    else onComplete();
  }

  return (
    <main className="screen setup">
      <div className="column wide">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('setup.title')}</h1>
          <p className="read">{t('setup.subtitle')}</p>
        </header>
        <Form className="stack" onSubmit={save}>
          <RouteFields editor={editor} />
          <RouteNotice editor={editor} />
          {isRefused && <Banner tone="bad">{t('setup.missingApiKey')}</Banner>}
          {status === 'unreadable' && <LoadFailure onRetry={editor.load}>{t('providers.loadFailed')}</LoadFailure>}
          <div className="do">
            <SubmitButton kind="primary" size="large" busy={committing !== undefined}>
              {t(committing ? 'setup.saving' : 'setup.continue')}
            </SubmitButton>
            {/* Files that can't be written would keep the user here for ever, away from what explains them. */}
            <Button kind="quiet" size="large" disabled={committing !== undefined} onClick={onComplete}>
              {t('setup.later')}
            </Button>
          </div>
        </Form>
      </div>
    </main>
  );
}
