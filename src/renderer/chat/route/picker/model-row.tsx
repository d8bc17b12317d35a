/*
 * Renders one entry of the model list, and the panel that asks what to do about an unverified one.
 * A row keeps no state: it tells its parent when it is chosen, when it is made the default, and
 * whether the pointer or the focus is on it. The panel hands `onChoose` either a current managed
 * option or the one it was opened for. Both use ref callbacks to scroll themselves into view, the
 * row only when it is the current one.
 */
import { useI18n } from '../../../i18n/index.ts';
import { Badge, Button, Icon, IconButton } from '../../../ui/index.ts';
import type { ModelOption } from '../model-groups.ts';
import { PromotionBadge } from './model-detail.tsx';

interface ModelRowProps {
  option: ModelOption;
  source: string;
  current: boolean;
  /** New chats of the profile run on it. */
  byDefault: boolean;
  describedBy: string | undefined;
  onSelect(): void;
  /**
   * Without it the row has no star.
   */
  onSetDefault?(): void;
  /** The pointer or the focus is on this row; without one: it has left. */
  onPoint(row?: HTMLElement): void;
}

/** The model in use is in the middle of what its list shows first. */
function centre(row: HTMLElement | null): void {
  // React also calls a ref with null when the element goes, hence the test below. The function
  // stands outside the component to keep its identity; a new one at each render would pull the
  // list back while the user scrolls.
  const list = row?.closest('.scroll');
  if (!row || !list) return;
  const [{ top, height }, shown] = [row.getBoundingClientRect(), list.getBoundingClientRect()];
  // With the list at 100 and 300 high, and the row at 500 and 40 high, this adds 500 - 100 - 130 =
  // 270. The row then lies at 230, with 130 above and below it.
  list.scrollTop += top - shown.top - (shown.height - height) / 2;
}

export function ModelRow(props: ModelRowProps) {
  const { option, source, current, byDefault, describedBy, onSelect, onSetDefault, onPoint } = props;
  const { t } = useI18n();
  // An outage disables the star, but is only announced on the main button, which keeps its focus
  // and still calls `onSelect` when clicked.
  const isOut = option.health === 'outage';
  const hasDetails = isOut || option.description || option.promotionText;
  // A row without details reports undefined, just as if the pointer had left, so no card is asked
  // for.
  const point = ({ currentTarget }: { currentTarget: HTMLElement }) => onPoint(hasDetails ? currentTarget : undefined);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the events only show the card.
    <div
      ref={current ? centre : undefined}
      className="row"
      aria-current={current || undefined}
      onPointerEnter={point}
      onFocus={point}
      onPointerLeave={() => onPoint()}
      onBlur={() => onPoint()}
    >
      <span className="tile" aria-hidden="true">
        {[...option.label][0]?.toUpperCase()}
      </span>
      <button
        type="button"
        className="hit fill"
        aria-current={current || undefined}
        aria-disabled={isOut || undefined}
        aria-describedby={describedBy}
        onClick={onSelect}
      >
        <span className="name">
          <bdi className="cut">{option.label}</bdi>
          {isOut && <Badge tone="warn">{t('chat.catalog.outage')}</Badge>}
          {option.managedSourceUnverified && <Badge tone="warn">{t('chat.catalog.sourceUnverified')}</Badge>}
          <PromotionBadge text={option.badge} />
        </span>
        <span className="note faint cut" data-tip={source}>
          {option.model !== option.label && (
            <>
              <bdi>{option.model}</bdi> ·{' '}
            </>
          )}
          {source}
        </span>
      </button>
      {current && <Icon name="check" />}
      {onSetDefault && (
        <IconButton
          icon="star"
          className={byDefault ? 'by-default' : undefined}
          label={t(byDefault ? 'modelChoice.isDefault' : 'chat.setProfileDefault')}
          disabled={isOut}
          onClick={onSetDefault}
        />
      )}
    </div>
  );
}

interface UnverifiedChoiceProps {
  option: ModelOption;
  options: readonly ModelOption[];
  onChoose(option: ModelOption): void;
}

/**
 * Outside the component for the same reason as `centre`: it runs when the panel appears, not at
 * each render. `nearest` moves nothing if the panel is in full view already.
 */
const reveal = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' });

/** The only way to an old row that has a managed model's name, but perhaps not its route. */
export function UnverifiedChoice({ option, options, onChoose }: UnverifiedChoiceProps) {
  const { t } = useI18n();
  // An id that is suggested but no longer in the current catalog is dropped. Without suggestions
  // only the button that keeps the old option is left. The order is that of `options`, not of the
  // ids.
  const suggested = options.filter(
    ({ id, managedCatalogCurrent }) => managedCatalogCurrent && option.suggestedManagedRecordIds?.includes(id),
  );
  return (
    <div className="aside" ref={reveal}>
      <p className="note" role="alert">
        {t('chat.catalog.unverifiedGuidance')}
      </p>
      {suggested.map((other) => (
        <Button key={other.id} size="small" disabled={other.health === 'outage'} onClick={() => onChoose(other)}>
          {`${t('chat.catalog.useCurrentManaged')} · ${other.label} (${other.model})`}
        </Button>
      ))}
      <Button size="small" kind="quiet" onClick={() => onChoose(option)}>
        {t('chat.catalog.keepLegacy')}
      </Button>
    </div>
  );
}
