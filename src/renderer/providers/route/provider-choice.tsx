/*
 * Draws the provider part of the route form as toggle buttons: the vendor cards and, while the
 * draft counts as another server, two groups of presets below them. It holds no state of its own.
 * What is pressed is worked out from the draft on each render, and a click only passes an id to
 * `onChoose`, so the buttons move once the caller has changed the draft.
 */
import { LOCAL_PRESETS } from '../../../shared/models/providers.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button, Field, useFieldGroup } from '../../ui/index.ts';
import { BrandLogo } from '../brand-logo.tsx';
import { isVisibleProviderEntry } from '../offered.ts';
import { PROVIDER_CARDS } from '../providers.ts';
import { isOtherServer, type RouteDraft, showsAddress } from './draft.ts';

const CARDS = PROVIDER_CARDS.filter(({ id }) => isVisibleProviderEntry(id));
const PRESET_GROUPS = [
  ['local', 'setup.localGroupLabel'],
  ['remote', 'setup.remoteGroupLabel'],
] as const;

interface ProviderChoiceProps {
  draft: RouteDraft;
  onChoose(provider: string): void;
  error?: string;
}

/** The vendors, and for "Local / Others" the well-known servers. */
export function ProviderChoice({ draft, onChoose, error }: ProviderChoiceProps) {
  const { t } = useI18n();
  const isOther = isOtherServer(draft);
  // The `local` card is pressed for whatever `isOtherServer` accepts, the other cards only when
  // their id equals the draft's provider.
  const cards = CARDS.map(({ id, name }) => ({
    id,
    name: t(name),
    pressed: id === 'local' ? isOther : id === draft.provider,
  }));
  // A preset is recognised by its address, not by its id. The strings are compared exactly, so one
  // more slash typed at the end of the address already releases the button.
  const presets = (group: string) =>
    LOCAL_PRESETS.filter((preset) => preset.group === group && isVisibleProviderEntry(preset.id)).map(
      ({ id, baseUrl }) => ({ id, name: t(`setup.localPresets.${id}`), pressed: baseUrl === draft.baseUrl }),
    );
  const help = t(showsAddress(draft) ? 'settings.customProviderHint' : 'settings.providerHint');
  return (
    <>
      <Field group label={t('common.provider')} help={help} error={error}>
        <Chips chips={cards} onChoose={onChoose} />
      </Field>
      {isOther && (
        <div className="route-presets">
          {PRESET_GROUPS.map(([group, label]) => (
            <Field key={group} group label={t(label)}>
              <Chips chips={presets(group)} onChoose={onChoose} />
            </Field>
          ))}
        </div>
      )}
    </>
  );
}

interface ChipsProps {
  chips: readonly { id: string; name: string; pressed: boolean }[];
  onChoose(id: string): void;
}

/**
 * The id serves three times: as React key, for the logo and as the argument of `onChoose`.
 */
function Chips({ chips, onChoose }: ChipsProps) {
  return (
    <fieldset {...useFieldGroup()} className="tools route-chips">
      {chips.map(({ id, name, pressed }) => (
        <Button key={id} aria-pressed={pressed} onClick={() => onChoose(id)}>
          <BrandLogo provider={id} size={18} />
          {name}
        </Button>
      ))}
    </fieldset>
  );
}
