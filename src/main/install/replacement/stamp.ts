import { statSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../../platform/files/index.ts';
import type { BackendUpdateDiagnostic } from '../../../shared/engine/diagnostics.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { replaceFile } from '../../roots/index.ts';
import { type Tell, updateFailure } from './notices.ts';

/** Ours: this version was seen to start. */
export const STAMP = '.quorvel-ref';
/** The installer's, if it leaves one: it was asked for this version. */
export const INSTALLER_NOTE = '.installed-ref';

export const readInstalledBackendRef = () => readRef(STAMP);
export const readNotedRef = () => readRef(INSTALLER_NOTE);

function readRef(name: string): string | null {
  try {
    return textWhenFree(join(enginePaths.OSTREL_REPO, name)).trim() || null;
  } catch {
    return null; // missing or unreadable: the version is unknown either way
  }
}

/** Another value after each run that put an engine in place, of an installer that leaves its note. Else empty. */
export function installationMark(): string {
  try {
    const { ino, mtimeNs } = statSync(join(enginePaths.OSTREL_REPO, INSTALLER_NOTE), { bigint: true });
    return `${ino}:${mtimeNs}`;
  } catch {
    return ''; // no engine, or no note
  }
}

export const dropInstallerNote = () => removeWhenFree(join(enginePaths.OSTREL_REPO, INSTALLER_NOTE));

/** An engine without the right stamp counts as outdated everywhere, so this comes only after the proof. */
export async function stampBackendRef(ref: string, tell: Tell): Promise<void> {
  const stamp = join(enginePaths.OSTREL_REPO, STAMP);
  const content = `${ref}\n`;
  let cause: BackendUpdateDiagnostic['cause'] = 'write-failed';
  try {
    replaceFile(stamp, content);
    cause = 'readback-mismatch';
    if (textWhenFree(stamp) === content) return;
  } catch {
    // The cause tells which of the two it was.
  }
  throw updateFailure({ phase: 'post-install', component: 'version-stamp', cause }, tell, 'backend-ref-commit-failed');
}
