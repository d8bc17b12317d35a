/*
 * Lists the models of a public registry in a dialog and saves a chosen one into the profile.
 * Opening fetches the list; the answer, the search text and the row limit together decide which
 * rows are drawn. A row's button leads to `add`, which saves the model, waits for the parent to
 * take up the change and then reports by toast. Which rows count as saved is worked out from the
 * parent's `rows` at render, so no record of additions is kept here.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { ModelRegistry, RegistryModel, RegistryModelProvider } from '../../../shared/models/model-registry.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, SUPPORTED_PROVIDER_IDS } from '../../providers/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import {
  Badge,
  Button,
  Dialog,
  Empty,
  firstInGroups,
  Icon,
  LoadFailure,
  SearchInput,
  Skeleton,
  toast,
  useRowLimit,
} from '../../ui/index.ts';
import { addFromRegistry, addressOf, isSaved, matchingProviders, REFUSAL_TEXTS } from './registry.ts';

interface RegistryPickerProps {
  open: boolean;
  profile: string;
  rows: readonly SavedModel[];
  /**
   * Awaited after a save and before the toast. A row shows its check mark only once the parent
   * passes new `rows` that contain the model.
   */
  onAdded(): Promise<void>;
  onClose(): void;
}

/** The models that the public registry lists, to be saved one by one. The search stays for the next opening. */
export function RegistryPicker({ open, profile, rows, onAdded, onClose }: RegistryPickerProps) {
  const { t } = useI18n();
  const [registry, setRegistry] = useState<ModelRegistry>();
  const [search, setSearch] = useState('');

  // `force` goes to the API as it is: opening the dialog sends false, the retry button true.
  async function load(force: boolean) {
    // Drops only a failed answer, so that the skeleton replaces the error during a retry. A list
    // that was read stays in view until the next answer takes its place.
    setRegistry((known) => (known?.error ? undefined : known));
    // A rejected call becomes an empty list with an `error`, so it takes the same path below as an
    // answer that carries an error itself.
    const found = await window.ostrelAPI
      .fetchModelRegistry(force)
      .catch((error) => ({ providers: [], error: String(error) }));
    if (found.error) console.warn('[models] the registry was not read:', found.error);
    setRegistry(found);
  }
  // `load` is a new function at each render; as a dependency of the effect it would fetch again
  // after each one. This way only a change of `open` starts a reading.
  const onOpened = useEffectEvent(() => void load(false));
  useEffect(() => {
    if (open) onOpened();
  }, [open]);

  async function add(provider: RegistryModelProvider, model: RegistryModel) {
    try {
      const name = await addFromRegistry(provider, model, profile);
      await onAdded();
      toast(t('models.registryAdded', { name }), { id: 'registry-model', tone: 'ok' });
    } catch (error) {
      console.warn('[models] the registry model was not saved', error);
      // `addFromRegistry` throws its own refusals with a code as the message, which is the key to
      // a text here. Other errors have no entry and are put into words by `whyNotSaved`.
      const text = REFUSAL_TEXTS[(error as Error).message];
      toast(text ? t(text) : whyNotSaved(error), { id: 'registry-model', tone: 'bad' });
    }
  }

  const providers = matchingProviders(registry?.providers ?? [], search);
  // The limit counts models, not providers: two providers with 60 models each make a total of 120,
  // and `firstInGroups` cuts across both.
  const [limit, more] = useRowLimit(
    providers.reduce((sum, { models }) => sum + models.length, 0),
    search,
  );
  return (
    <Dialog
      open={open}
      onClose={onClose}
      title={t('models.registryTitle')}
      closeLabel={t('common.close')}
      className="model-registry"
    >
      <SearchInput label={t('models.registrySearchPlaceholder')} value={search} onChange={setSearch} />
      <div className="stack">
        {!registry && <Skeleton />}
        {registry?.error && <LoadFailure onRetry={() => load(true)}>{t('models.registryLoadError')}</LoadFailure>}
        {registry && !registry.error && providers.length === 0 && <Empty icon="search" title={t('models.noMatch')} />}
        {firstInGroups(providers, 'models', limit).map((provider) => (
          <section key={provider.id} className="key-section">
            <h3 className="ends">
              <BrandLogo provider={provider.id} size={20} />
              <bdi>{provider.name}</bdi>
              {!SUPPORTED_PROVIDER_IDS.has(provider.id) && <Badge>{t('models.registryCustomBadge')}</Badge>}
              <bdi className="note soft code">{addressOf(provider)}</bdi>
            </h3>
            <div className="list">
              {provider.models.map((model) => (
                <RegistryRow
                  key={model.name}
                  model={model}
                  saved={isSaved(provider, model, rows)}
                  onAdd={() => add(provider, model)}
                />
              ))}
            </div>
          </section>
        ))}
        {more}
      </div>
    </Dialog>
  );
}

function RegistryRow({ model, saved, onAdd }: { model: RegistryModel; saved: boolean; onAdd(): Promise<void> }) {
  const { t } = useI18n();
  // Held by each row, so saving one model leaves the buttons of the others as they are.
  const [busy, setBusy] = useState(false);
  return (
    <div className="row still">
      <div className="fill">
        <bdi>{model.label || model.name}</bdi> <span className="code soft">{model.name}</span>
        {model.description && <p className="note soft">{model.description}</p>}
      </div>
      {saved ? (
        <span className="ends note soft">
          <Icon name="check" className="ok" />
          {t('models.registryAddedLabel')}
        </span>
      ) : (
        <Button size="small" icon="plus" busy={busy} onClick={() => whileBusy(setBusy, onAdd)}>
          {t('models.registryAddButton')}
        </Button>
      )}
    </div>
  );
}
