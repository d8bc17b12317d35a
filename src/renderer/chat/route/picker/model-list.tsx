import { Fragment, type KeyboardEvent, useId, useState } from 'react';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';
import { useI18n } from '../../../i18n/index.ts';
import { Button, firstInGroups, InputGroup, useRowLimit } from '../../../ui/index.ts';
import type { CatalogStatus } from '../model-config.ts';
import type { ModelGroup, ModelOption } from '../model-groups.ts';
import { currentOption, searchGroups, typedChoice } from './choices.ts';
import { type Detail, ModelDetail, placeDetail } from './model-detail.tsx';
import { ModelRow, UnverifiedChoice } from './model-row.tsx';
import { sourceLabel } from './source.ts';

interface ModelListProps {
  route: SessionModelOverride;
  /** Marked by its star. */
  profileDefault?: SessionModelOverride;
  current: ModelOption | undefined;
  modelGroups: readonly ModelGroup[];
  listed?: boolean;
  catalogStatus: CatalogStatus;
  /** The model's name so far; it outlives the list. */
  typed: string;
  onTyped(text: string): void;
  onOpen(): void;
  onSelectModel(route: SessionModelOverride): void;
  onSetProfileDefault?(route: SessionModelOverride): void;
  noDefaultReason?: string;
}

type Action = (route: SessionModelOverride) => void;

/** The library is read anew while the list is open, so a choice is known by its route. */
const modelOptionKey = ({ provider, model, baseUrl, apiMode }: ModelOption) =>
  JSON.stringify([provider, model, baseUrl, apiMode]);

/** The open picker: search, the saved models by provider, and a field for any other name. */
export function ModelList(props: ModelListProps) {
  const { route, current, modelGroups, catalogStatus, typed, onTyped, onOpen, onSelectModel, onSetProfileDefault } =
    props;
  const { t } = useI18n();
  const detailId = useId();
  const [search, setSearch] = useState('');
  const [asksAccount, setAsksAccount] = useState(false);
  const [unverified, setUnverified] = useState<{ key: string; action: Action }>();
  const [detail, setDetail] = useState<Detail & { key: string }>();
  const options = modelGroups.flatMap(({ models }) => models);
  const byDefault = props.profileDefault && currentOption(options, props.profileDefault);
  const groups = searchGroups(modelGroups, search);
  const [limit, more] = useRowLimit(
    groups.reduce((sum, { models }) => sum + models.length, 0),
    search,
  );
  const detailed = options.find((option) => modelOptionKey(option) === detail?.key);

  function request(option: ModelOption, action: Action): void {
    if (option.health === 'outage') return;
    if (option.managedSourceUnverified) {
      setUnverified({ key: modelOptionKey(option), action });
      setSearch('');
      setDetail(undefined);
    } else action(option);
  }

  function submitName(name: string): void {
    const choice = typedChoice(name, options, route);
    if (choice.kind === 'saved') request(choice.option, onSelectModel);
    else if (choice.kind === 'new') onSelectModel(choice.route);
    else {
      setSearch(name);
      setAsksAccount(true);
    }
  }

  const noneText = props.listed ? 'modelChoice.noneSaved' : props.listed === false && 'providers.loadFailed';
  const emptyText = options.length > 0 ? 'modelChoice.noMatch' : noneText;
  const sought = search.trim();
  /** No model's name is a sentence; the field below takes any. */
  const mayBeName = sought !== '' && !/\s/.test(sought);
  const first = groups[0]?.models[0];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrows walk between the controls inside.
    <div className="model-list" onKeyDown={walk}>
      <InputGroup
        icon="search"
        aria-label={t('chat.searchModels')}
        placeholder={t('chat.searchModels')}
        spellCheck={false}
        value={search}
        onChange={(event) => setSearch(event.target.value)}
        onKeyDown={onEnter(() => sought && (first ? request(first, onSelectModel) : mayBeName && submitName(sought)))}
      />
      <div className="scroll" onScroll={() => setDetail(undefined)}>
        {catalogStatus === 'loading' && (
          <p className="note faint refreshing" role="status">
            {t('chat.catalog.refreshing')}
          </p>
        )}
        {catalogStatus === 'error' && (
          <div className="aside">
            <p className="note" role="status">
              {t('chat.catalog.healthRefreshFailed')}
            </p>
            <Button size="small" onClick={onOpen}>
              {t('chat.catalog.retry')}
            </Button>
          </div>
        )}
        {groups.length === 0 && emptyText && <p className="note faint">{t(emptyText)}</p>}
        {mayBeName && !first && (
          <Button size="small" icon="edit" onClick={() => submitName(sought)}>
            <span className="cut">{t('modelChoice.useName', { name: sought })}</span>
          </Button>
        )}
        {firstInGroups(groups, 'models', limit).map(({ provider, providerLabel, models }) => (
          // biome-ignore lint/a11y/useSemanticElements: these are commands, not the fields of a form.
          <div key={provider} role="group" aria-label={t(providerLabel)}>
            <div className="label">{t(providerLabel)}</div>
            {models.map((option) => {
              const key = modelOptionKey(option);
              return (
                <Fragment key={`${key}${option.id}`}>
                  <ModelRow
                    option={option}
                    source={sourceLabel(option, options, t)}
                    current={option === current}
                    byDefault={option === byDefault}
                    describedBy={option === detailed ? detailId : undefined}
                    onSelect={() => request(option, onSelectModel)}
                    onSetDefault={onSetProfileDefault && (() => request(option, onSetProfileDefault))}
                    onPoint={(row) => setDetail(row && { key, ...placeDetail(row) })}
                  />
                  {unverified?.key === key && (
                    <UnverifiedChoice option={option} options={options} onChoose={unverified.action} />
                  )}
                </Fragment>
              );
            })}
          </div>
        ))}
        {more}
      </div>
      <InputGroup
        icon="edit"
        aria-label={t('chat.typeModelName')}
        placeholder={t('chat.typeModelName')}
        spellCheck={false}
        value={typed}
        onChange={(event) => {
          onTyped(event.target.value);
          setAsksAccount(false);
        }}
        onKeyDown={onEnter(() => typed.trim() && submitName(typed.trim()))}
      />
      {asksAccount && (
        <p className="note" role="alert">
          {t('chat.contextWindowAccount.select')}
        </p>
      )}
      {props.noDefaultReason && <p className="note faint">{props.noDefaultReason}</p>}
      {detail && detailed && <ModelDetail id={detailId} option={detailed} place={detail} />}
    </div>
  );
}

/** The Enter that ends a word of an input method isn't meant. */
const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
  event.preventDefault();
  act();
};

/** Up and down go from the search through the models to the field below; Tab also reaches the stars. */
function walk(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step || event.nativeEvent.isComposing) return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, .hit, .btn')];
  const from = (event.target as HTMLElement).closest('.row')?.querySelector('.hit') ?? event.target;
  event.preventDefault();
  stops.at((stops.indexOf(from as HTMLElement) + step) % stops.length)?.focus();
}
