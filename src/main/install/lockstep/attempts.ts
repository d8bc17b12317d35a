import { join } from 'node:path';
import { textWhenFree } from '../../../platform/files/index.ts';
import { type BackendUpdateDiagnostic, fixedBackendUpdateDiagnostic } from '../../../shared/engine/diagnostics.ts';
import { isRunFailureCode, type RunFailureCode } from '../../../shared/engine/update.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';

const MAX_BACKEND_ATTEMPTS = 2;

/** The automatic updates to one version that haven't led to it. */
interface Attempts {
  attempts: number;
  /** Absent while an attempt runs, and after one during which the application was killed. */
  lastError?: RunFailureCode;
  lastDiagnostic?: BackendUpdateDiagnostic;
}

const stateFile = () => join(enginePaths.OSTREL_HOME, '.update-state.json');

export const shouldAutoUpdate = ({ attempts }: Attempts) => attempts < MAX_BACKEND_ATTEMPTS;

/** Those for another version count as none. */
export function loadUpdateState(ref: string): Attempts {
  try {
    const { targetRef, attempts, lastError, lastDiagnostic } = JSON.parse(textWhenFree(stateFile()));
    if (targetRef !== ref || !Number.isSafeInteger(attempts)) return { attempts: 0 };
    const diagnostic = fixedBackendUpdateDiagnostic(lastDiagnostic);
    return {
      attempts,
      ...(lastError && { lastError: isRunFailureCode(lastError) ? lastError : 'unexpected' }),
      ...(diagnostic && { lastDiagnostic: diagnostic }),
    };
  } catch {
    return { attempts: 0 }; // none yet, or none that can be read
  }
}

export const saveUpdateState = (targetRef: string, state: Attempts) =>
  write({ targetRef, ...state, lastAttemptAt: new Date().toISOString() });

export const clearUpdateState = () => write({ targetRef: '', attempts: 0 });

function write(state: object): void {
  try {
    safeWriteFile(stateFile(), JSON.stringify(state));
  } catch {
    // A full disk, most likely; the update itself will say so.
  }
}
