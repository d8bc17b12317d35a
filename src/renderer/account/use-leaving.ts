import { useState } from 'react';
import type { AccountDeleteReply } from '../../shared/account.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { type Ending, mayQuit } from '../quitting/index.ts';
import { raise } from '../window-events.ts';

/** Signing out and deleting the account. `message` is the key of what the pane says about the last attempt. */
export function useLeaving() {
  const [busy, setBusy] = useState(false);
  const [relaunch, setRelaunch] = useState<string>();
  const [message, setMessage] = useState<string>();
  const [refundYuan, setRefundYuan] = useState<number>();

  /** Nothing when the user stays after all, or the application restarts: then everything stays out of reach. */
  async function ask(
    ending: Ending,
    request: () => Promise<AccountDeleteReply>,
  ): Promise<AccountDeleteReply | undefined> {
    setMessage(undefined);
    if (!(await mayQuit(ending))) return undefined;
    const reply = await whileBusy(setBusy, () => request().catch((): AccountDeleteReply => ({ ok: false })));
    if (reply.relaunching) {
      setRelaunch(`settings.account.${reply.ok ? 'logoutRelaunching' : 'restartRelaunching'}`);
      return undefined;
    }
    if (reply.error === 'restart-required') setMessage('settings.account.restartRequired');
    return reply;
  }

  async function leave(ending: Ending): Promise<void> {
    const reply = await ask(ending, () => window.ostrelAPI.authLogout());
    if (!reply) return;
    raise('auth:changed');
    if (reply.ok || reply.error === 'restart-required') return;
    setMessage(`settings.account.errors.${reply.error === 'switch-busy' ? reply.error : 'generic'}`);
  }

  const signOut = () => leave('sign-out');
  const signInAgain = () => leave('sign-in');

  async function deleteAccount(): Promise<void> {
    const reply = await ask('delete-account', () => window.ostrelAPI.authDeleteAccount());
    if (!reply) return;
    if (reply.ok || reply.error === 'restart-required') raise('auth:changed');
    else if (reply.error === 'refund-required') setRefundYuan(reply.refundableYuan ?? 0);
    else if (reply.error === 'pending-recharge') setMessage('settings.account.deletePendingRecharge');
    else {
      setMessage('settings.account.deleteUnavailable');
      raise('balance:refresh'); // an earlier try may have ended the account, though its answer was lost
    }
  }

  function forgetOutcome(): void {
    setMessage(undefined);
    setRefundYuan(undefined);
  }

  return {
    busy: busy || relaunch !== undefined,
    relaunch,
    message,
    refundYuan,
    signOut,
    signInAgain,
    deleteAccount,
    forgetOutcome,
  };
}

export type Leaving = ReturnType<typeof useLeaving>;
