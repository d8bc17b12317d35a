import type { AppWindow, Dialogs } from '../../../platform/types.ts';
import { buildDialogHtml } from '../../../shared/engine/password-page.ts';
import { systemLocale } from '../../../shared/i18n/index.ts';
import { openPasswordBridge, type PasswordBridge } from './bridge.ts';
import { sudoAccepts } from './sudo.ts';

export interface AdministratorAccess {
  /** Asks for the password, unless sudo needs none. `stop` forgets it. */
  precacheSudoCredentials(parentWindow?: AppWindow): Promise<{ cancelled: boolean; ok: boolean; stop(): void }>;
  /** Lets the installer's own calls of sudo have the password, without its ever being on the disk. */
  setupAskpass(parentWindow?: AppWindow): Promise<PasswordBridge>;
}

/** For one installation: a password that sudo accepted is remembered until `stop`. */
export function createAdministratorAccess(
  askPassword: Dialogs['password'],
  accepts = sudoAccepts,
): AdministratorAccess {
  let accepted: string | undefined;

  const ask = (window?: AppWindow) =>
    askPassword({ ...(window && { window }), page: buildDialogHtml(undefined, systemLocale()) });
  const stop = () => {
    accepted = undefined;
  };

  return {
    async precacheSudoCredentials(parentWindow) {
      const free = await accepts();
      if (free !== 'refused') return { cancelled: false, ok: free === 'accepted', stop };
      const password = await ask(parentWindow);
      if (password === null) return { cancelled: true, ok: false, stop };
      const ok = (await accepts(password)) === 'accepted';
      if (ok) accepted = password;
      return { cancelled: false, ok, stop };
    },
    setupAskpass: (parentWindow) => openPasswordBridge(async () => accepted ?? (await ask(parentWindow))),
  };
}
