/*
 * Shows the billing screen: a tab for top-ups and one for usage, under a shared period picker.
 * Tab, range, page size and page number sit in one state object here and go down to the ledger on
 * show as props. The ledger works out how many pages there are and calls `pager` with that, so the
 * page controls are drawn inside the ledger but change the state held here.
 */
import { useState } from 'react';
import { billingPresetRange } from '../../../shared/billing/days.ts';
import { useI18n } from '../../i18n/index.ts';
import { PaneHeading } from '../../settings/index.ts';
import { Pager, Tabs } from '../../ui/index.ts';
import { Period } from './period.tsx';
import { TopUps } from './top-ups.tsx';
import { Usage } from './usage.tsx';

const PAGE_SIZES = [20, 50, 100];

export function Bills({ onBack }: { onBack(): void }) {
  const { t } = useI18n();
  // The range object keeps its identity through page and size changes. `Usage` compares it by
  // reference, so copying it on the way would start another read and forget the known total.
  const [view, setView] = useState(() => ({ tab: 'recharge', range: billingPresetRange('month'), size: 20, page: 1 }));
  /** Any other change leads back to the first page. */
  const show = (change: Partial<typeof view>) => setView({ ...view, page: 1, ...change });
  const Ledger = view.tab === 'recharge' ? TopUps : Usage;
  const size = { value: view.size, options: PAGE_SIZES, onChange: (rows: number) => show({ size: rows }) };
  return (
    <div className="money-view">
      <PaneHeading
        title={t('settings.account.billingTitle')}
        note={t('settings.account.billingSubtitle')}
        back={{ label: t('settings.account.billingBack'), onClick: onBack }}
      />
      <Tabs
        label={t('settings.account.billingTitle')}
        value={view.tab}
        onChange={(tab) => show({ tab })}
        tabs={[
          { value: 'recharge', label: t('settings.account.billingTabRecharge') },
          { value: 'usage', label: t('settings.account.billingTabUsage') },
        ]}
      >
        <div className="money-view">
          <Period range={view.range} onChange={(range) => show({ range })} />
          <Ledger
            {...view}
            pager={(page, pages) => (
              <Pager page={page} pages={pages} size={size} onChange={(to) => show({ page: to })} />
            )}
          />
        </div>
      </Tabs>
    </div>
  );
}
