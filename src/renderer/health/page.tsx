/*
 * Draws the state of a health page store and sends the user's wishes back to it: a read when
 * shown, a rerun, or a fix of one finding. Nothing is kept here; the card and its findings each
 * subscribe to the same store. A finding is known by its code, under which the store also keeps
 * the running fix and the answers.
 */
import { useEffect } from 'react';
import type { ConfigHealthIssue } from '../../shared/engine/config-health.ts';
import { joined, useI18n } from '../i18n/index.ts';
import { useStore } from '../store.ts';
import { Banner, Button, Icon } from '../ui/index.ts';
import type { HealthPage } from './page-store.ts';
import './health.css';

/**
 * Spread into `Icon` as its props; the keys are the severities a finding can have.
 */
const SEVERITIES = {
  error: { name: 'failed', className: 'bad' },
  warning: { name: 'alert', className: 'warn' },
  info: { name: 'done', className: 'ok' },
} as const;

/** Each finding with its place and its remedy; nothing where there are none. */
export function ConfigHealth({ page }: { page: HealthPage }) {
  const { t } = useI18n();
  const { report, loading, failure, results } = useStore(page);
  // Reads on mounting and whenever another store is handed in, so the owner must keep one store
  // across renders. `void` drops the promise, as an effect may return only a cleanup.
  useEffect(() => void page.read('load'), [page]);

  const issues = report?.issues ?? [];
  // A failure keeps the section, so that its banner has a place. After a fix whose audit finds
  // nothing, `results` holds that fix's answer and the good news shows; a plain rerun has emptied
  // `results`, and nothing is drawn.
  if (!loading && !failure && issues.length === 0) {
    // The button that was pressed has gone with its finding.
    return Object.keys(results).length > 0 && <Banner tone="ok">{t('diagnose.allGood')}</Banner>;
  }
  return (
    <section className="health" aria-label={t('diagnose.title')}>
      <div className="ends">
        <div className="fill">
          <h4>{t('diagnose.title')}</h4>
          <p className="note soft">{t('diagnose.description')}</p>
        </div>
        <Button size="small" icon="refresh" busy={loading} onClick={() => page.read('rerun')}>
          {t('diagnose.rerun')}
        </Button>
      </div>
      <p role="status" className={report ? 'hide' : 'soft'}>
        {loading && t('diagnose.loading')}
      </p>
      {failure && (
        <Banner tone="bad">
          {t(`diagnose.errors.${failure.phase}`)}: {failure.detail}
          {report && <p className="soft">{t('diagnose.lastKnownReport')}</p>}
        </Banner>
      )}
      {issues.map((issue) => (
        <Finding key={issue.code} page={page} issue={issue} />
      ))}
    </section>
  );
}

function Finding({ page, issue }: { page: HealthPage; issue: ConfigHealthIssue }) {
  const { t } = useI18n();
  const { loading, fixing, results } = useStore(page);
  const { code, severity, message, detail, locations, autoFixable, fixDescription } = issue;
  const result = results[code];
  // The running fix shows as busy on its own button; the buttons of other findings are disabled
  // meanwhile, as they are during a read.
  const mine = fixing === code;

  /** A mended finding takes its button with it; the keyboard goes on from the card around them. */
  async function mend(button: HTMLElement): Promise<void> {
    // Looked up before the wait: once the finding is gone, its button is out of the document and
    // has no card around it any more.
    const card = button.closest<HTMLElement>('[tabindex="-1"]');
    await page.fix(issue);
    // Asks the store, since `issue` and the values of this render are older than the fix. A
    // finding that is still there keeps its button, and the focus is left alone.
    if (!page.get().report?.issues.some((left) => left.code === code)) card?.focus({ preventScroll: true });
  }

  return (
    <article className="finding">
      <Icon {...SEVERITIES[severity]} />
      <strong>{message}</strong>
      {detail && <p className="soft">{detail}</p>}
      <ul className="faint">
        {[code, ...locations].map((place) => (
          <li key={place}>
            <span className="code">{place}</span>
          </li>
        ))}
      </ul>
      {autoFixable && fixDescription && (
        <div className="ends">
          <Button
            size="small"
            busy={mine}
            disabled={!mine && (loading || Boolean(fixing))}
            onClick={({ currentTarget }) => mend(currentTarget)}
          >
            {t(mine ? 'diagnose.fix.running' : 'diagnose.fix.apply')}
          </Button>
          <span className="note soft">{fixDescription}</span>
        </div>
      )}
      {result && (
        <p role="status" className={result.ok ? 'note ok' : 'note bad'}>
          {result.ok ? result.message || t('diagnose.fix.success') : joined(t('diagnose.fix.failure'), result.message)}
        </p>
      )}
    </article>
  );
}
