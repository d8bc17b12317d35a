/*
 * Puts the record of a self-check into words. The record's state and its number of findings choose
 * the summary line, and each finding's category is mapped to a group that supplies both its reason
 * and its remedy. The summary draws whatever result it is given, while the startup diagnosis reads
 * the present record itself and shows the summary line alone.
 */
import type { BackendSelfCheck, CoreIssueCategory } from '../../shared/engine/diagnostics.ts';
import { useI18n } from '../i18n/index.ts';
import { useBackendSelfCheck } from './use-self-check.ts';

/** Findings that have one reason and one remedy in common. */
const GROUPS: Record<string, CoreIssueCategory[]> = {
  missing: ['missing_interpreter', 'missing_entrypoint', 'missing_helper', 'missing_distribution', 'missing_module'],
  environment: ['wrong_environment', 'foreign_distribution', 'foreign_module', 'unproven_module_origin'],
  version: ['version_mismatch'],
  timeout: ['deadline_exceeded', 'import_timeout', 'import_timeout_recovered', 'probe_timeout'],
  load: ['bootstrap_failure', 'blocked_side_effect', 'import_failure', 'mixed_tree'],
  process: ['probe_spawn_failure', 'probe_process_failure'],
};

/**
 * The group's name becomes part of two translation keys, `reason.` and `action.`, so a new group
 * needs both texts. A category that stands in no group is told as "incomplete".
 */
const groupOf = (category: CoreIssueCategory) =>
  Object.keys(GROUPS).find((group) => GROUPS[group]?.includes(category)) ?? 'incomplete';

/**
 * Undefined has to be told apart first, or the last line would call a record that is still being
 * read "unknown", as it does null. An incomplete check with two findings is "partial", with none
 * "incomplete". Other states pass through and serve as keys themselves.
 */
function statusOf(result: BackendSelfCheck | null | undefined) {
  if (result === undefined) return 'running';
  if (result?.state === 'incomplete') return result.issues.length > 0 ? 'partial' : 'incomplete';
  if (result?.state === 'complete') return result.issues.length > 0 ? 'issues' : 'clear';
  return result?.state ?? 'unknown';
}

interface SummaryProps {
  /** Undefined until it has been read. */
  result: BackendSelfCheck | null | undefined;
  compact?: boolean;
}

/** A self-check in words: one line, and unless `compact` each finding with what to do about it. */
export function BackendSelfCheckSummary({ result, compact }: SummaryProps) {
  const { t } = useI18n();
  // Null and undefined both give empty lists here, so only the summary line is drawn for them.
  const { issues = [], environment = [] } = result ?? {};
  return (
    <div className="stack" role="status">
      <p className="soft">{t(`settings.backendSelfCheck.${statusOf(result)}`, { count: issues.length })}</p>
      {!compact && issues.length > 0 && (
        <ul className="list">
          {issues.map((issue) => {
            const group = groupOf(issue.category);
            // The module goes before the package, and parts that are absent are filtered out
            // below, so no stray dot is left between them.
            const about = [
              t(`settings.backendSelfCheck.reason.${group}`),
              issue.module ?? issue.distribution,
              issue.errno,
            ];
            return (
              <li key={JSON.stringify(issue)} className="row still">
                <div className="fill">
                  <strong>{about.filter(Boolean).join(' · ')}</strong>
                  <p className="soft">{t(`settings.backendSelfCheck.action.${group}`)}</p>
                </div>
              </li>
            );
          })}
        </ul>
      )}
      {!compact && environment.length > 0 && (
        <p className="soft">{t('settings.backendSelfCheck.environmentSet', { names: environment.join(', ') })}</p>
      )}
    </div>
  );
}

/** The line of the present self-check; with `onlyFailed`, only after the engine failed to start. */
export function BackendStartupDiagnosis({ onlyFailed }: { onlyFailed?: boolean }) {
  const result = useBackendSelfCheck();
  // With `onlyFailed`, a record that is null or still being read draws nothing either, as its
  // `startup` isn't "failed".
  return onlyFailed && result?.startup !== 'failed' ? null : <BackendSelfCheckSummary result={result} compact />;
}
