/*
 * Offers sign-out and, where allowed, deletion of the account, with a question before either. One
 * piece of state says which question is open, so the two can't stand side by side. The work and
 * its outcome live in the `leaving` object passed in; a refund notice shows as long as that holds
 * an amount, zero included.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Button, ConfirmDialog } from '../ui/index.ts';
import { DeletionFlow, RefundNotice } from './deletion-flow.tsx';
import type { Leaving } from './use-leaving.ts';

/** Signing out, and deleting the account: each asks first. */
export function WaysOut({ leaving, canDelete }: { leaving: Leaving; canDelete: boolean }) {
  const { t } = useI18n();
  const [asking, setAsking] = useState<'logout' | 'delete'>();
  const close = () => setAsking(undefined);
  // The question closes before the action starts and doesn't wait for it. Progress then shows on
  // the buttons of the row, through `leaving.busy`.
  const confirmed = (action: () => Promise<void>) => () => {
    close();
    void action();
  };
  return (
    <div className="ends">
      <Button busy={leaving.busy} onClick={() => setAsking('logout')}>
        {t('settings.account.logout')}
      </Button>
      <span className="fill" />
      {canDelete && (
        <Button
          kind="quiet"
          disabled={leaving.busy}
          onClick={() => {
            // Drops what the last attempt left behind, or its refund notice could stand beside the
            // new question.
            leaving.forgetOutcome();
            setAsking('delete');
          }}
        >
          {t('settings.account.deleteAccount')}
        </Button>
      )}
      <ConfirmDialog
        open={asking === 'logout'}
        title={t('settings.account.logoutConfirmTitle')}
        confirmLabel={t('settings.account.logout')}
        cancelLabel={t('settings.account.cancel')}
        onConfirm={confirmed(leaving.signOut)}
        onCancel={close}
      >
        <p>{t('settings.account.logoutConfirmBody')}</p>
        <p>{t('settings.account.logoutConfirmRest')}</p>
      </ConfirmDialog>
      {asking === 'delete' && <DeletionFlow onCancel={close} onConfirm={confirmed(leaving.deleteAccount)} />}
      {leaving.refundYuan !== undefined && <RefundNotice yuan={leaving.refundYuan} onClose={leaving.forgetOutcome} />}
    </div>
  );
}
