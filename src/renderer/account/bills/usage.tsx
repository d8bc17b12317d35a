/*
 * Lists single model calls with their cost, one page at a time from the service. Unlike the
 * top-ups, page size, offset and range go into the request, and the totals are taken from the
 * reply instead of being added up from the rows. `Usage` does the reading and remembers how many
 * rows there are, so that the pager can outlive the reply it came from.
 */
import { useCallback, useState } from 'react';
import { beijingTime } from '../../../shared/billing/days.ts';
import type { UsageDetailPage, UsageDetailRow } from '../../../shared/billing/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Disclosure, Table } from '../../ui/index.ts';
import { costText, tokenCount } from './figures.ts';
import { LedgerAbsent, Total, useLedger } from './ledger.tsx';
import type { LedgerProps } from './top-ups.tsx';

/**
 * Absent token counts are taken as zero. The summary adds input and output, so 1200 and 300 read
 * as "1.5K"; cache tokens appear in the detail but are not added.
 */
function Call({ row: { model, promptTokens = 0, completionTokens = 0, cacheTokens = 0 } }: { row: UsageDetailRow }) {
  const { t, locale } = useI18n();
  const count = (tokens: number) => tokens.toLocaleString(locale);
  const tokens = t('settings.account.billingTokens', { n: tokenCount(promptTokens + completionTokens) });
  return (
    <Disclosure summary={`${model || '—'} · ${tokens}`}>
      {t('settings.account.billingTokenDetail', {
        input: count(promptTokens),
        output: count(completionTokens),
        cache: count(cacheTokens),
      })}
    </Disclosure>
  );
}

function Calls({ ledger }: { ledger: UsageDetailPage }) {
  const { t } = useI18n();
  if (ledger.rows.length === 0) return <p className="soft">{t('settings.account.billingEmptyUsage')}</p>;
  return (
    <>
      <div className="totals">
        <Total name={t('settings.account.billingUsageTotal')}>
          {costText(ledger.totalPriceYuanExact, ledger.totalPriceYuan)}
        </Total>
        <Total name={t('settings.account.billingCallCount')}>
          {t('settings.account.billingUsageCount', { n: ledger.total })}
        </Total>
        <Total name={t('settings.account.billingTokenUse')}>
          {t('settings.account.billingTokens', { n: tokenCount(ledger.totalTokens) })}
        </Total>
      </div>
      <Table
        label={t('settings.account.billingTabUsage')}
        rows={ledger.rows}
        rowKey={(row) => row.id}
        columns={[
          { head: t('settings.account.billingTime'), cell: (row) => <bdi>{beijingTime(row.occurredAt) ?? '—'}</bdi> },
          { head: t('settings.account.billingModel'), kind: 'fill', cell: (row) => <Call row={row} /> },
          {
            head: t('settings.account.rechargeAmountLabel'),
            kind: 'num',
            cell: (row) => <bdi>{costText(row.costYuanExact, row.costYuan)}</bdi>,
          },
        ]}
      />
    </>
  );
}

export function Usage({ range, page, size, pager }: LedgerProps) {
  // Memoised because `useLedger` reads again for every new function: it must change with range,
  // page or size and with nothing else. The offset counts rows, so page 3 at 20 a page starts at
  // 40.
  const { reply, reload } = useLedger(
    useCallback(() => window.ostrelAPI.billingUsageDetail(size, (page - 1) * size, range), [range, page, size]),
  );
  // The pager stays while a page loads: whoever turns pages by keyboard would lose their place.
  const [known, setKnown] = useState({ range, total: 0 });
  // Sets state while rendering, which React allows if it comes to rest: the next pass finds range
  // and total equal and skips this. Without the condition it would loop.
  if (reply?.ok && (known.range !== range || known.total !== reply.total)) setKnown({ range, total: reply.total });
  // A total known for another range counts as 0, which hides the pager until the new range has
  // answered.
  const total = known.range === range ? known.total : 0;
  return (
    <>
      {reply?.ok ? <Calls ledger={reply} /> : <LedgerAbsent error={reply?.error} onRetry={reload} />}
      {total > 0 && pager(page, Math.ceil(total / size))}
    </>
  );
}
