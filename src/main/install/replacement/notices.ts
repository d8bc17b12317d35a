import type { InstallProgress } from '../../../bridge/channels/install.ts';
import { type BackendUpdateDiagnostic, fixedBackendUpdateDiagnostic } from '../../../shared/engine/diagnostics.ts';
import type { RunFailureCode, RunNotice, RunStage } from '../../../shared/engine/update.ts';
import { recordInstallDiagnostic } from '../attempt-log/index.ts';
import { RunFailure } from '../run-failure.ts';

export type Tell = (progress: InstallProgress) => void;

const besideTheSteps = (title: string, log = ''): InstallProgress => ({
  step: 0,
  totalSteps: 1,
  title,
  detail: '',
  log,
});

export const stageOf = (stage: RunStage, log?: string): InstallProgress => ({ ...besideTheSteps(stage, log), stage });

export const noticeOf = (notice: RunNotice, log?: string): InstallProgress => ({
  ...besideTheSteps(notice, log),
  notice,
});

export const causeLine = (diagnostic: BackendUpdateDiagnostic) => `backend-update-cause:${JSON.stringify(diagnostic)}`;

/** Records and tells a problem that doesn't end the run. */
export function updateWarning(diagnostic: BackendUpdateDiagnostic, tell: Tell, notice: RunNotice): void {
  recordInstallDiagnostic(diagnostic);
  tell(noticeOf(notice, `${causeLine(diagnostic)}\n`));
}

/** Records and tells a problem that ends the run, and gives the failure to throw. */
export function updateFailure(
  diagnostic: BackendUpdateDiagnostic,
  tell: Tell,
  code: RunFailureCode = 'backend-runtime-not-clean',
): RunFailure {
  recordInstallDiagnostic(diagnostic);
  tell({ ...besideTheSteps(code, `${causeLine(diagnostic)}\n`), detail: diagnostic.cause });
  return new RunFailure(code, { diagnostic: fixedBackendUpdateDiagnostic(diagnostic) });
}
