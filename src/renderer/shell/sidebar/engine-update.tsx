/*
 * Draws one row about the engine's update from what useBackendUpdateStatus returns. Without a
 * status, or in state 'warn-newer', it draws nothing; 'running' and 'done' give a quiet status
 * line, and what is left counts as a failure with a button that calls handleBackendRetry. In
 * compact form the words move into the tooltip and the hidden or ARIA text, and only an icon or
 * spinner stays in sight.
 */
import { useEffect } from 'react';
import { backendUpdateFailure, runFailureKey, useBackendUpdateStatus } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Icon, Spinner, toast } from '../../ui/index.ts';
import './engine-update.css';

/** Tells of the engine's automatic update while it runs, and of one that failed until it is tried again. */
export function EngineUpdate({ profile, compact }: { profile: string; compact: boolean }) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const {
    backendUpdate: status,
    backendUpdateDetail,
    backendRetryError,
    handleBackendRetry,
  } = useBackendUpdateStatus();

  const keptAt = status?.keptAt;
  // Stands before the early returns, since hooks must run in the same order on each render. A kept
  // path is therefore told in 'warn-newer' too, where no row is drawn.
  useEffect(() => {
    if (keptAt) toast(t('install.keptAt', { path: keptAt }), { id: 'engine-files-kept', durationMs: null });
  }, [keptAt, t]);

  if (!status || status.state === 'warn-newer') return null;
  if (status.state === 'running' || status.state === 'done') {
    const running = status.state === 'running';
    const text = t(running ? 'common.backendUpdate.running' : 'common.backendUpdate.done');
    return (
      <div className="engine-update" role="status" data-tip={compact ? text : undefined}>
        {running ? <Spinner /> : <Icon name="check" className="ok" />}
        <div className={compact ? 'hide' : 'fill'}>
          {text}
          {running && <span className="note faint">{backendUpdateDetail || '\u00a0'}</span>}
        </div>
      </div>
    );
  }

  // From here on the state is neither running nor done, so backendUpdateFailure can word it as a
  // failure.
  const { label, detail } = backendUpdateFailure(status, t);
  const notAsked = backendRetryError ? t('common.backendUpdate.retryRequestFailed') : undefined;
  // filter drops a missing part, so no separator is left dangling: "A" and "B" give "A · B", "A"
  // alone stays "A". The hint is appended without a space, so any gap has to come from its own
  // text.
  const text = [label, notAsked].filter(Boolean).join(' · ') + t('common.backendUpdate.retryHint');
  // A failed request to retry is more recent news than the update's own failure, so it takes the
  // tooltip first. The compact button sets data-tip after the spread and so replaces this with the
  // whole text.
  const retry = { type: 'button', 'data-tip': notAsked ?? detail, onClick: handleBackendRetry } as const;
  if (compact) {
    return (
      <button {...retry} className="row" aria-label={text} data-tip={text}>
        <Icon name="alert" className="bad" />
      </button>
    );
  }
  return (
    <div className="engine-update" role="alert">
      <Icon name="alert" className="bad" />
      <div className="fill">
        <button {...retry}>{text}</button>
        <span className="note faint">
          {t(status.error ? runFailureKey(status.error) : 'common.backendUpdate.interrupted')}
        </span>
        {status.diagnostic?.component === 'engine-startup' && (
          <button type="button" className="note" onClick={() => openSettings('backend-diagnostics', { profile })}>
            {t('settings.backendSelfCheck.open')}
          </button>
        )}
      </div>
    </div>
  );
}
