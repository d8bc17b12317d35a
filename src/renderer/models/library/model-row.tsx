/*
 * Draws one saved model as a list item with its logo, name, badges, details and buttons. The
 * parent decides whether it is the default and handles editing and deleting. A row from a box is
 * read-only: its name is plain text and its buttons are disabled. Rows kept by the catalog have no
 * delete button at all.
 */
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, boxProviderLabel, providerLabelKey } from '../../providers/index.ts';
import { Badge, classes, IconButton } from '../../ui/index.ts';
import { isKeptByCatalog } from './rows.ts';

interface ModelRowProps {
  row: ListedModel;
  isDefault: boolean;
  onEdit(): void;
  onDelete(): void;
}

export function ModelRow({ row, isDefault, onEdit, onDelete }: ModelRowProps) {
  const { t } = useI18n();
  const isBox = Boolean(row.boxReadOnly);
  // Only a box row has a source, whose display name then goes before the row's own name.
  const source = isBox ? row.boxSource : undefined;
  const name = <bdi>{source?.displayName ?? row.name}</bdi>;
  const boxLabel = boxProviderLabel(row);
  // Empty parts are dropped, so a row without an address leaves no dangling separator.
  const details = [boxLabel ?? t(providerLabelKey(row.provider)), row.model, row.baseUrl].filter(Boolean).join(' · ');
  return (
    <li className={classes('row model-row', isBox && 'still')}>
      <BrandLogo provider={boxLabel ?? row.provider} />
      <div className="fill">
        <div className="model-name">
          {isBox ? (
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
      <span className="ends on-hover">
        <IconButton icon="edit" label={t('common.edit')} disabled={isBox} onClick={onEdit} />
        {!isKeptByCatalog(row) && (
          <IconButton icon="trash" label={t('models.deleteModelTitle')} disabled={isBox} onClick={onDelete} />
        )}
      </span>
    </li>
  );
}
