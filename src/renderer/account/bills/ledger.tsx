import { useCallback, useEffect, useState } from 'react';
import type { BillingReply } from '../../../shared/billing/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, LoadFailure, Skeleton } from '../../ui/index.ts';

export interface Paging {
  page: number;
  size: number;
}

/** Reads whenever `read` changes. A reply to an earlier question is never shown. */
export function useLedger<Fields>(read: () => Promise<BillingReply<Fields>>) {
  const [attempt, setAttempt] = useState(0);
  const [held, setHeld] = useState<{ read: unknown; attempt: number; reply: BillingReply<Fields> }>();
  useEffect(() => {
    let current = true;
    void read()
      .catch(() => ({ ok: false as const, error: 'network' })) // a refused request reads like a lost one
      .then((reply) => current && setHeld({ read, attempt, reply }));
    return () => {
      current = false;
    };
  }, [read, attempt]);
  const reload = useCallback(() => setAttempt((count) => count + 1), []);
  return { reply: held?.read === read && held.attempt === attempt ? held.reply : undefined, reload };
}

/** What stands in a ledger's place while it loads, or has failed. */
export function LedgerAbsent({ error, onRetry }: { error?: string; onRetry(): void }) {
  const { t } = useI18n();
  if (error === undefined) return <Skeleton />;
  if (error === 'handle-not-ready') return <Banner tone="warn">{t('settings.account.billingHandleNotReady')}</Banner>;
  return <LoadFailure onRetry={onRetry}>{t('settings.account.billingLoadFailed')}</LoadFailure>;
}

export function Total({ name, children }: { name: string; children: string }) {
  return (
    <div className="total">
      <span className="soft">{name}</span>
      <bdi className="money">{children}</bdi>
    </div>
  );
}
