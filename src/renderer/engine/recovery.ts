import type { LocalBackendFailure } from '../../shared/engine/local-failure.ts';

const isLocal = async () => (await window.ostrelAPI.getConnectionConfig()).mode === 'local';

const verifyBackendInstallation = (force = false) => window.ostrelAPI.verifyInstall(force);

/** True only when the failing profile's engine provably lacks a component. */
export async function confirmLocalBackendRecovery(failure: LocalBackendFailure, expectedBackendRoot?: string) {
  try {
    if (!(await isLocal()) || (await verifyBackendInstallation(true))) return false;
    const { activeProfile, recoveryEvidence: evidence } = await window.ostrelAPI.checkInstall();
    return (
      (await isLocal()) &&
      activeProfile === failure.profileId &&
      evidence?.profileId === failure.profileId &&
      evidence.backendRoot.trim() !== '' &&
      evidence.backendRoot === (expectedBackendRoot ?? evidence.backendRoot) &&
      ['missing_distribution', 'missing_module'].includes(evidence.kind)
    );
  } catch {
    return false; // what can't be asked isn't proved
  }
}

/** Whether a repair would still mend what failed, in the place that the user was shown. */
export async function confirmLocalBackendRepair(failure: LocalBackendFailure, expectedBackendRoot: string) {
  try {
    if (!failure.actualStartupFailure || !(await isLocal())) return false;
    const api = window.ostrelAPI;
    const [status, target] = await Promise.all([api.checkInstall(), api.inspectInstallTarget()]);
    // All agents share the engine, whichever was chosen last.
    if (target.repoPath !== expectedBackendRoot || status.verified || !(await isLocal())) return false;
    verifyBackendInstallation(true).catch(() => {}); // only for the record of what was wrong
    return true;
  } catch {
    return false; // in doubt nothing is replaced
  }
}
