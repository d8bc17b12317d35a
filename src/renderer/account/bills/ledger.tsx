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
  const { value, failure, reload } = useReading(read, { staysMeanwhile: false });
  // A refused request reads like a lost one.
  return { reply: failure === undefined ? value : ({ ok: false, error: 'network' } as const), reload };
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
