/*
 * Shows the library's saved models with a search field, provider filter, headings and a registry
 * picker. On each render the rows pass through the filter, then the grouping, then the row limit,
 * and what is left goes to ModelRow. The list itself belongs to the library: after a deletion or
 * an addition it is reloaded, not changed here. Only the search text, the chosen provider and the
 * open picker are local state.
 */
import { Fragment, useRef, useState } from 'react';
import { type ListedModel, UNSAVED_DEFAULT_ID } from '../../../shared/models/saved-model.ts';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, boxProviderLabel, plainProvider, providerLabelKey } from '../../providers/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import {
  Button,
  Empty,
  firstInGroups,
  LoadFailure,
  moveFocus,
  SearchInput,
  Skeleton,
  toast,
  useConfirm,
  useRowLimit,
} from '../../ui/index.ts';
import { deleteModel } from './delete-model.ts';
import { ModelRow } from './model-row.tsx';
import { RegistryPicker } from './registry-picker.tsx';
import { filterRows, groupRows, isRowOf, providerCounts, type RowGroup } from './rows.ts';
import type { Library } from './use-library.ts';

interface ModelsProps {
  profile: string;
  library: Library;
  onEdit(row: ListedModel): void;
}

/** The saved models: found by name or provider, and grouped by the box that publishes them. */
export function Models({ profile, library, onEdit }: ModelsProps) {
  const { t } = useI18n();
  const [search, setSearch] = useState('');
  const [chosen, choose] = useState<string>();
  const [confirm, question] = useConfirm();
  const [showRegistry, setShowRegistry] = useState(false);
  const tools = useRef<HTMLDivElement>(null);

  // Until the library has loaded, the empty list lets the code below run, so that useRowLimit is
  // called on every render. The early returns must stay after that last hook.
  const { rows = [], active } = library.value ?? {};
  const counts = providerCounts(rows);
  // The provider's last row may have gone, and with it the button that would take the filter away.
  const filter = counts.length > 1 && counts.some(([provider]) => provider === chosen) ? chosen : undefined;
  const found = filterRows(rows, search, filter);
  const groups = groupRows(found);
  // The limit counts the rows found, not the groups, and is told of each change to the filter or
  // the search.
  const [limit, more] = useRowLimit(found.length, `${filter} ${search}`);
  // A failure takes the page over only while there is no value; with one, the list is still shown.
  if (!library.value && library.failure !== undefined)
    return <LoadFailure onRetry={library.reload}>{t('providers.loadFailed')}</LoadFailure>;
  if (!library.value) return <Skeleton />;

  // Without a managed group there is nothing to tell apart, so the headings are left out.
  const hasHeadings = groups.some(({ managed }) => managed);
  const labelOf = ({ managed, source }: RowGroup) =>
    managed ? t('models.box.heading', { site: source?.siteName || t('models.box.noSite') }) : t('models.otherModels');

  // Asks first, and a refusal ends it without a reload. Otherwise the outcome is told in a toast,
  // and all of these share one id.
  async function handleDelete(row: ListedModel) {
    const title = t('models.deleteModelTitle');
    if (!(await confirm({ title, text: <bdi>{row.name}</bdi>, confirmLabel: title, danger: true }))) return;
    try {
      // All rows are passed, not just those found, so that a filter or search doesn't narrow the
      // choice of the next default.
      const successor = await deleteModel(row, rows, profile);
      // It may cost more, and messengers and schedules use it too.
      if (successor) toast(t('modelChoice.done', { model: successor.model }), { id: 'model-deletion' });
      // Listed only for being the default.
      else if (row.id === UNSAVED_DEFAULT_ID) toast(t('remote.ssh.defaultStays'), { id: 'model-deletion' });
      // The pressed button goes away with its row, so the focus moves to the first field or button
      // of the tools, without scrolling there.
      moveFocus(tools.current?.querySelector<HTMLElement>('input, button'), { preventScroll: true });
    } catch (error) {
      console.warn('[models] the model was not deleted', error);
      toast(whyNotSaved(error), { id: 'model-deletion', tone: 'bad' });
    }
    // Runs after a failure too: the default may already have moved when the removal fails, and the
    // list has to show that.
    await library.reload();
  }

  return (
    <>
      <div className="tools" ref={tools}>
        {rows.length > 0 && <SearchInput label={t('models.searchPlaceholder')} value={search} onChange={setSearch} />}
        <span className="fill" />
        <Button icon="package" onClick={() => setShowRegistry(true)}>
          {t('models.browseRegistry')}
        </Button>
      </div>
      {counts.length > 1 && <ProviderChips counts={counts} rows={rows} filter={filter} onChoose={choose} />}
      {rows.length === 0 && (
        <Empty icon="data" title={t('models.empty')}>
          {t('models.emptyHint')}
        </Empty>
      )}
      {rows.length > 0 && groups.length === 0 && <Empty icon="search" title={t('models.noMatch')} />}
      {firstInGroups(groups, 'rows', limit).map((group) => (
        <Fragment key={group.id}>
          {hasHeadings && (
            <h2>
              {labelOf(group)}
              {group.source && <span className="note faint">· {group.source.serialNumber}</span>}
            </h2>
          )}
          <ul className="list model-rows" aria-label={labelOf(group)}>
            {group.rows.map((row) => (
              <ModelRow
                key={row.id}
                row={row}
                isDefault={active !== undefined && isRowOf(row, active)}
                onEdit={() => onEdit(row)}
                onDelete={() => handleDelete(row)}
              />
            ))}
          </ul>
        </Fragment>
      ))}
      {more && <div>{more}</div>}
      {question}
      <RegistryPicker
        open={showRegistry}
        profile={profile}
        rows={rows}
        onAdded={library.reload}
        onClose={() => setShowRegistry(false)}
      />
    </>
  );
}

interface ProviderChipsProps {
  /**
   * Counted over all rows, so the numbers don't shrink while the user searches.
   */
  counts: ReturnType<typeof providerCounts>;
  rows: readonly ListedModel[];
  filter: string | undefined;
  /**
   * Undefined takes the filter away. A press on the chosen provider sends it, as does the button
   * for all providers.
   */
  onChoose(provider: string | undefined): void;
}

function ProviderChips({ counts, rows, filter, onChoose }: ProviderChipsProps) {
  const { t } = useI18n();
  // The first row of the provider supplies the box label. Without one, the translated provider
  // name is shown instead.
  const boxLabel = (provider: string) => boxProviderLabel(rows.find((row) => plainProvider(row.provider) === provider));
  return (
    <div className="tools">
      <Button kind="quiet" aria-pressed={filter === undefined} onClick={() => onChoose(undefined)}>
        {t('models.allProviders')} <span className="faint num">{rows.length}</span>
      </Button>
      {counts.map(([provider, count]) => (
        <Button
          key={provider}
          kind="quiet"
          aria-pressed={filter === provider}
          onClick={() => onChoose(filter === provider ? undefined : provider)}
        >
          <BrandLogo provider={boxLabel(provider) ?? provider} size={18} />
          <bdi>{boxLabel(provider) ?? t(providerLabelKey(provider))}</bdi> <span className="faint num">{count}</span>
        </Button>
      ))}
    </div>
  );
}
