/*
 * Offers a text input for a model's id with the discovered models as suggestions. The query goes
 * to `useDiscoveredModels`, whose status and list become the line below the input. A refresh
 * raises a token that is part of the query.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Field, IconButton, SuggestInput } from '../ui/index.ts';
import { type DiscoveredModels, type DiscoveryQuery, useDiscoveredModels } from './use-discovered-models.ts';

interface ModelFieldProps {
  label: string;
  placeholder: string;
  value: string;
  onChange(model: string): void;
  /** Whose models are offered. */
  query: Omit<DiscoveryQuery, 'refreshToken'>;
  /** Stands below while there is nothing to say of the list. */
  help?: string;
  error?: string;
}

/**
 * A status without an entry here has no news: the field then shows its help, and no refresh
 * button.
 */
const NEWS: Partial<Record<DiscoveredModels['status'], string>> = {
  loading: 'settings.discoveringModels',
  ok: 'settings.discoveredCount',
  'no-key': 'settings.discoveryNoKey',
  'key-refused': 'settings.discoveryKeyRefused',
  error: 'settings.discoveryError',
};

/** A model's id: typed freely, or taken from what the provider lists. */
export function ModelField({ label, placeholder, value, onChange, query, help, error }: ModelFieldProps) {
  const { t } = useI18n();
  const [refreshToken, setRefreshToken] = useState(0);
  // Discovery runs unless it is switched off: a query that leaves `enabled` out counts as enabled.
  // "auto" names no provider whose models could be listed.
  const enabled = query.enabled !== false && query.provider !== 'auto';
  const { models, freeModels, status, lacksPath, settle } = useDiscoveredModels({ ...query, enabled, refreshToken });
  // Not an error: some providers take names that they don't list.
  const isUnlisted = value !== '' && models.length > 0 && !models.includes(value);
  // The first that applies wins. With "a" and "b" listed and "c" typed, the user reads that "c"
  // isn't listed, even if the status is "ok"; an empty value or an empty list leads on to the
  // other two.
  const news = isUnlisted ? 'settings.notDiscovered' : lacksPath ? 'settings.discoveryLacksPath' : NEWS[status];
  const free = new Set(freeModels);
  const refresh = (
    <IconButton
      icon="refresh"
      label={t('settings.refreshModels')}
      aria-disabled={status === 'loading'}
      onClick={() => {
        settle();
        // `aria-disabled` leaves the button clickable, so the handler itself has to ignore a press
        // while the list is loading.
        if (status !== 'loading') setRefreshToken(refreshToken + 1);
      }}
    />
  );
  return (
    <Field label={label} help={news ? t(news, { count: models.length }) : help} error={error}>
      <SuggestInput
        className="code"
        placeholder={placeholder}
        value={value}
        onChange={onChange}
        onFocus={settle}
        suggestions={models.map((model) => ({ value: model, note: free.has(model) && t('models.freeBadge') }))}
        end={news && refresh}
      />
    </Field>
  );
}
