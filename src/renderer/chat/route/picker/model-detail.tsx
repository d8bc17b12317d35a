import { useI18n } from '../../../i18n/index.ts';
import { Badge } from '../../../ui/index.ts';
import type { ModelOption } from '../model-groups.ts';

/** Where the card stands, counted from the open picker. */
export interface Detail {
  top: number;
  side: 'left' | 'right';
}

const CARD_ROOM = 250;

export function placeDetail(row: HTMLElement): Detail {
  const picker = (row.closest('.model-picker') ?? row).getBoundingClientRect();
  const top = Math.max(8, row.getBoundingClientRect().top - picker.top);
  return { top, side: window.innerWidth - picker.right >= CARD_ROOM ? 'right' : 'left' };
}

/** What the catalogue says of a model, beside its row. */
export function ModelDetail({ id, option, place }: { id: string; option: ModelOption; place: Detail }) {
  const { t } = useI18n();
  return (
    <div id={id} role="tooltip" className="model-detail" data-side={place.side} style={{ top: place.top }}>
      <strong>{option.label}</strong>
      {option.health === 'outage' && <p>{option.healthMessage || t('chat.catalog.outageReason')}</p>}
      {option.description && <p>{option.description}</p>}
      {option.promotionText && (
        <p>
          <PromotionBadge text={option.badge} /> {option.promotionText}
        </p>
      )}
    </div>
  );
}

/** What is free, or offered only for a while, stands out from a mere discount. */
export function PromotionBadge({ text }: { text: string | undefined }) {
  return text && <Badge tone={/限时|免费/.test(text) ? 'accent' : 'ok'}>{text}</Badge>;
}
