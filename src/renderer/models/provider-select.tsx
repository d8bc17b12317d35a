import { providerChoice } from '../../shared/models/providers.ts';
import { useI18n } from '../i18n/index.ts';
import { boundProviderName, isVisibleProviderEntry, PROVIDERS, SUPPORTED_PROVIDER_IDS } from '../providers/index.ts';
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
  const offered = PROVIDERS.options.filter((option) => isVisibleProviderEntry(option.value) || option.value === value);
  return (
    <Select value={value} onChange={onChange}>
      {!SUPPORTED_PROVIDER_IDS.has(value) && <option value={value}>{boundProviderName(value) || value}</option>}
      {offered.map((option) => (
        <option key={option.value} value={option.value}>
          {t((option.value === 'auto' && autoLabel) || option.label)}
        </option>
      ))}
    </Select>
  );
}
