import type { InstallProgress } from '../../bridge/channels/install.ts';
import { fixedBackendUpdateDiagnostic } from '../../shared/engine/diagnostics.ts';
import { type BackendUpdateStatus, isRunFailureCode } from '../../shared/engine/update.ts';
import type { Values } from '../../shared/i18n/index.ts';

/** The text for why an installation or update failed. */
export const runFailureKey = (code: unknown) => `install.failures.${isRunFailureCode(code) ? code : 'unexpected'}`;

/** The text for what a run is doing; nothing for a record that only adds to its log. */
export function progressKey({ notice, stage, step }: InstallProgress): string | undefined {
  if (notice) return `install.notices.${notice}`;
  return stage || step > 0 ? `install.steps.${stage ?? step}` : undefined;
}

/** Says of a failed or blocked update what happened, and why. */
export function backendUpdateFailure(status: BackendUpdateStatus, t: (key: string, values?: Values) => string) {
  const say = (key: string, values?: Values) => t(`common.backendUpdate.${key}`, values);
  const exhausted = status.state === 'blocked' && status.blockReason === 'attempts-exhausted';
  const diagnostic = fixedBackendUpdateDiagnostic(status.diagnostic);

  function label(): string {
    if (status.state === 'blocked') return say(exhausted ? 'exhausted' : 'blocked');
    return diagnostic?.component === 'engine-startup' ? t('settings.backendSelfCheck.startFailed') : say('failed');
  }

  function causes(): string[] {
    if (!diagnostic) return [status.error ? t(runFailureKey(status.error)) : say('unknown')];
    return (['phase', 'component', 'cause'] as const).map((part) => say(`${part}.${diagnostic[part]}`));
  }

  const count = status.attempts ?? -1;
  const attempts = exhausted && Number.isInteger(count) && count >= 0 ? [say('attempts', { count })] : [];
  return { label: label(), detail: [...attempts, ...causes()].join(' · ') };
}
