import { commandForAdministrator, type Installed, type ProvedPackage } from './package-manager.ts';
import type { Updates } from './updates.ts';

export interface RestartParts {
  provedPackage: Updates['provedPackage'];
  dpkgFrontendBusy(): Promise<boolean>;
  sudoAccepts(password?: string): Promise<'accepted' | 'refused' | 'no-sudo'>;
  installPackage(update: ProvedPackage, password: string | undefined): Promise<Installed>;
  askPassword(version: string): Promise<string | null>;
  /** Resolves when the user has read it. `command` is what an administrator would type. */
  tell(
    notice: 'busy' | 'refused' | 'noSudo' | 'notInstalled' | 'exchanged',
    command?: string,
    reason?: string,
  ): Promise<unknown>;
  reportDamage(): void;
  /** Quits through the cleanup, and starts again. */
  restart(): void;
}

/** Installs a downloaded update as the last step of a quit. */
export function createUpdateRestart(parts: RestartParts) {
  let asked: { password?: string } | undefined;
  let asking: Promise<true | undefined> | undefined;

  async function askAndRestart(): Promise<true | undefined> {
    if (asked) return true;
    if (await parts.dpkgFrontendBusy()) return void (await parts.tell('busy'));
    const update = await parts.provedPackage();
    if (!update) return void parts.reportDamage();
    let access = await parts.sudoAccepts();
    const password = access === 'refused' ? await parts.askPassword(update.version) : undefined;
    if (password === null) return undefined;
    if (password !== undefined) access = await parts.sudoAccepts(password);
    if (access !== 'accepted')
      return void (await parts.tell(access === 'refused' ? 'refused' : 'noSudo', commandForAdministrator(update.file)));
    console.info('[updater] The user asked for the restart: installing, then starting again');
    asked = { password };
    parts.restart();
    return true;
  }

  /** True when the restart has begun. */
  function restartToUpdate(): Promise<true | undefined> {
    asking ??= askAndRestart().finally(() => (asking = undefined));
    return asking;
  }

  /** A plain quit asks nothing: where a password is needed, the update waits. */
  async function installOnQuit(): Promise<void> {
    const update = await parts.provedPackage();
    if (!update) return void (asked && (await parts.tell('notInstalled')));
    if (await parts.dpkgFrontendBusy()) {
      console.info('[updater] dpkg is busy; keeping the downloaded update for the next launch');
      return void (asked && (await parts.tell('busy')));
    }
    if (!asked && (await parts.sudoAccepts()) !== 'accepted') return;
    const { ok, exchanged, reason } = await parts
      .installPackage(update, asked?.password)
      .catch((error: Error): Installed => {
        console.error('[updater] apt could not be started:', error);
        return { ok: false, reason: error.message };
      });
    console.info(
      `[updater] Version ${update.version} was ${ok ? 'installed' : 'not installed'}`,
      reason ?? (exchanged ? 'the file was exchanged' : ''),
    );
    if (ok || !asked) return;
    // No administrator is sent to install by hand what isn't the maker's.
    await (exchanged
      ? parts.tell('exchanged')
      : parts.tell('notInstalled', commandForAdministrator(update.file), reason));
  }

  return { restartToUpdate, installOnQuit };
}
