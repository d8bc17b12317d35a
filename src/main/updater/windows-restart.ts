import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import type { Updates } from './updates.ts';

export interface WindowsRestartParts {
  provedPackage: Updates['provedPackage'];
  /** Resolves once the installer runs, which goes on after our end. */
  startInstaller(file: string, words: string[]): Promise<unknown>;
  reportDamage(): void;
  /** Resolves when the user has read it. */
  tellNotInstalled(): Promise<unknown>;
  quit(): void;
  /** At the end of this quit the same version starts again. */
  relaunch(): void;
}

/**
 * On Windows the installer itself replaces the program, as soon as that no longer runs, and starts the next version. It
 * belongs to the user, so there is nothing to ask.
 */
export function createWindowsUpdateRestart(parts: WindowsRestartParts) {
  let asked = false;

  /** True when the restart has begun. */
  async function restartToUpdate(): Promise<true | undefined> {
    if (!asked && !(await parts.provedPackage())) return void parts.reportDamage();
    if (!asked) console.info('[updater] The user asked for the restart: installing, then starting again');
    asked = true;
    parts.quit();
    return true;
  }

  /** Whoever only quits gets the next version with the next start. */
  async function installOnQuit(): Promise<void> {
    const update = await parts.provedPackage();
    if (!update && !asked) return;
    try {
      if (!update) throw new Error('The download is gone, or was changed');
      await parts.startInstaller(update.file, ['/S', '/UPDATE', ...(asked ? ['/RESTART'] : [])]);
      console.info(`[updater] The installer of version ${update.version} takes over`);
    } catch (error) {
      console.error('[updater] The installer could not be started:', error);
      if (!asked) return;
      await parts.tellNotInstalled();
      parts.relaunch();
    }
  }

  return { restartToUpdate, installOnQuit };
}

/** In the user's folder: where it runs, no folder can be replaced. */
export async function startInstaller(file: string, words: string[]): Promise<void> {
  const installer = spawn(file, words, { cwd: homedir(), detached: true, stdio: 'ignore' });
  await once(installer, 'spawn');
  installer.unref();
}
