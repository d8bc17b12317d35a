import { useCallback } from 'react';
import type { BillingReply } from '../../../shared/billing/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, LoadFailure, Skeleton } from '../../ui/index.ts';
import { useReading } from '../../use-reading.ts';

export interface Paging {
  page: number;
  size: number;
}

/** Reads whenever `read` changes. A reply to an earlier question is never shown. */
export function useLedger<Fields>(read: () => Promise<BillingReply<Fields>>) {
  const readLedger = useCallback(async () => {
    const reply = await read();
    if (!reply.ok) throw new Error(reply.error); // one that is refused doesn't stay while it is asked for again
    return reply;
  }, [read]);
  const { value, failure, reload } = useReading(readLedger, { staysMeanwhile: false });
  return { reply: failure === undefined ? value : ({ ok: false, error: failure } as const), reload };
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
