import type { BackendUpdateDiagnostic } from '../../shared/engine/diagnostics.ts';
import type { RunFailureCode } from '../../shared/engine/update.ts';
import { redactInstallerText } from '../engine-state/index.ts';

interface Circumstances {
  /** The engine's or the system's own words, redacted. */
  reason?: string;
  diagnostic?: BackendUpdateDiagnostic;
}

/** How an installation or an update ends badly. */
export class RunFailure extends Error {
  readonly code: RunFailureCode;
  readonly reason: string | undefined;
  readonly diagnostic: BackendUpdateDiagnostic | undefined;

  constructor(code: RunFailureCode, { reason, diagnostic }: Circumstances = {}) {
    super(code);
    this.code = code;
    this.reason = reason;
    this.diagnostic = diagnostic;
  }
}

/** Whatever was thrown, as a failure that may leave the main process. */
export function asRunFailure(error: unknown): RunFailure {
  if (error instanceof RunFailure) return error;
  const full = error instanceof Error && 'code' in error && (error.code === 'ENOSPC' || error.code === 'disk-full');
  const reason = redactInstallerText(error instanceof Error ? error.message : String(error));
  return new RunFailure(full ? 'disk-full' : 'unexpected', { reason });
}
