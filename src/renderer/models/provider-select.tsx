import { providerChoice } from '../../shared/models/providers.ts';
import { useI18n } from '../i18n/index.ts';
import {
  isVisibleProviderEntry,
  PROVIDERS,
  plainProvider,
  providerLabelKey,
  SUPPORTED_PROVIDER_IDS,
} from '../providers/index.ts';
import { Select } from '../ui/index.ts';

interface ProviderSelectProps {
  value: string;
  onChange(provider: string): void;
  /** The key of what "auto" means here. */
  autoLabel?: string;
}

/** The providers on offer, and the present one whatever it is. */
export function ProviderSelect({ value: provider, onChange, autoLabel }: ProviderSelectProps) {
  const { t } = useI18n();
  const value = providerChoice(provider);
  const offered = PROVIDERS.options.filter((option) => {
    // A vendor that is bound to the user's key stands there once, as it is.
    if (option.value === plainProvider(value)) return option.value === value;
    return isVisibleProviderEntry(option.value);
  });
  return (
    <Select value={value} onChange={onChange}>
      {!SUPPORTED_PROVIDER_IDS.has(value) && <option value={value}>{t(providerLabelKey(value))}</option>}
      {offered.map((option) => (
        <option key={option.value} value={option.value}>
          {t((option.value === 'auto' && autoLabel) || option.label)}
        </option>
      ))}
    </Select>
  );
}
