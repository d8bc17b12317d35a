import { useEffect, useRef, useState } from 'react';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, boxProviderLabel, providerLabelKey } from '../../providers/index.ts';
import { Badge, Button, classes, IconButton } from '../../ui/index.ts';
import { isKeptByCatalog } from './rows.ts';

interface ModelRowProps {
  row: ListedModel;
  isDefault: boolean;
  /** The question whether to delete it is open. */
  asking: boolean;
  onEdit(): void;
  onAsk(asking: boolean): void;
  onDelete(): Promise<void>;
}

/** One saved model. Deleting is asked about in its own place. */
export function ModelRow({ row, isDefault, asking, onEdit, onAsk, onDelete }: ModelRowProps) {
  const { t } = useI18n();
  const isBox = Boolean(row.boxReadOnly);
  const source = isBox ? row.boxSource : undefined;
  const name = <bdi>{source?.displayName ?? row.name}</bdi>;
  const boxLabel = boxProviderLabel(row);
  const details = [boxLabel ?? t(providerLabelKey(row.provider)), row.model, row.baseUrl].filter(Boolean).join(' · ');
  const [declined, setDeclined] = useState(false);
  const trash = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!declined) return;
    trash.current?.focus();
    setDeclined(false);
  }, [declined]);

  function keep() {
    onAsk(false);
    setDeclined(true);
  }
  return (
    <li className={classes('row model-row', (isBox || asking) && 'still')}>
      <BrandLogo provider={boxLabel ?? row.provider} />
      <div className="fill">
        <div className="model-name">
          {isBox || asking ? (
            name
          ) : (
            <button type="button" className="hit" onClick={onEdit}>
              {name}
            </button>
          )}
          {isDefault && <Badge tone="accent">{t('models.isDefault')}</Badge>}
          {source && (
            <Badge>
              {source.groupKey === null ? t('models.box.singleRoute') : t('models.box.group', { key: source.groupKey })}
            </Badge>
          )}
          {isBox && <Badge>{t('models.box.readOnly')}</Badge>}
          {row.badge && (
            <span className="badge" data-tip={row.badge}>
              {row.badge}
            </span>
          )}
        </div>
        <span className="note soft cut" dir="auto">
          {details}
        </span>
      </div>
      {asking ? (
        <DeleteQuestion onKeep={keep} onDelete={onDelete} />
      ) : (
        <span className="ends on-hover">
          <IconButton icon="edit" label={t('common.edit')} disabled={isBox} onClick={onEdit} />
          {!isKeptByCatalog(row) && (
            <IconButton
              ref={trash}
              icon="trash"
              label={t('models.deleteModelTitle')}
              disabled={isBox}
              onClick={() => onAsk(true)}
            />
          )}
        </span>
      )}
    </li>
  );
}

/** "No" stands where the delete button stood, so that a double press on that one deletes nothing. */
function DeleteQuestion({ onKeep, onDelete }: { onKeep(): void; onDelete(): Promise<void> }) {
  const { t } = useI18n();
  const [busy, setBusy] = useState(false);
  return (
    <span
      className="ends"
      role="alertdialog"
      aria-label={t('models.deleteConfirm')}
      onKeyDown={({ key }) => key === 'Escape' && !busy && onKeep()}
    >
      {t('models.deleteConfirm')}
      <Button kind="danger" size="small" busy={busy} onClick={() => whileBusy(setBusy, onDelete)}>
        {t('models.yes')}
      </Button>
      <Button size="small" autoFocus disabled={busy} onClick={onKeep}>
        {t('models.no')}
      </Button>
    </span>
  );
}
