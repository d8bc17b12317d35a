/*
 * Lists the memory providers, lets one of them be switched on or off, and offers a field for each
 * environment variable that a provider names. Choosing a provider goes through one shared
 * `useSaving`, which writes the setting, waits for `onRefresh` and only then ends the busy state,
 * so a button changes its meaning together with the fresh list. Each key field has a `useSaving`
 * of its own and saves by itself on Enter or when it loses the focus. Its typed text lives in a
 * ref and not in the state.
 */
import { useRef, useState } from 'react';
import type { MemoryProviderInfo } from '../../bridge/channels/install.ts';
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { MEMORY_PROVIDER_SETTING } from '../../shared/engine/memory.ts';
import { gapAfter, useI18n } from '../i18n/index.ts';
import { Badge, Banner, Button, Empty, Field, IconButton, SecretInput, useUnsavedForm } from '../ui/index.ts';
import { useSaving } from './use-saving.ts';

interface MemoryProvidersProps {
  providers: MemoryProviderInfo[];
  activeProvider: string | null;
  profile: string;
  /**
   * Awaited after each attempt to switch, failed ones too; it has to bring the new `providers` and
   * `activeProvider`.
   */
  onRefresh(): Promise<void>;
}

export function MemoryProviders({ providers, activeProvider, profile, onRefresh }: MemoryProvidersProps) {
  const { t } = useI18n();
  const { busy, error, save } = useSaving(onRefresh);
  // The cards keep their places while the tab is open, although the list comes with the active one first.
  const order = useRef(providers.map(({ name }) => name)).current;
  // The sentence is translated with an empty name and cut at the empty `strong` pair, so that the
  // name can be put in as an element with its own text direction. A translation without that pair
  // leaves `after` undefined, and nothing follows the name.
  const [before, after] = t('memory.providersHintActive', { provider: '' }).split('<strong></strong>');
  // One button does both: for the active provider it writes an empty setting, for another one its
  // name. The name is also the key of the save, by which the cards tell whose button is busy.
  const choose = ({ name, active }: MemoryProviderInfo) =>
    save(name, () => window.ostrelAPI.setConfig(MEMORY_PROVIDER_SETTING, active ? '' : name, profile));

  // Sorting goes by the names as they stood at the first render. If that was b, a and a refresh
  // brings a, b because a became active, b still comes first. A name that wasn't there then has
  // index -1 and goes before the others.
  return (
    <div className="stack">
      <p className="soft">
        {t('memory.providersHint')}
        {gapAfter(t('memory.providersHint'))}
        {activeProvider ? (
          <>
            {before}
            <strong>
              <bdi>{activeProvider}</bdi>
            </strong>
            {after}
          </>
        ) : (
          t('memory.providersHintInactive')
        )}
      </p>
      {error && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      {providers.length === 0 ? (
        <Empty icon="plug" title={t('memory.noProvidersFound')} />
      ) : (
        <div className="list">
          {providers
            .toSorted((a, b) => order.indexOf(a.name) - order.indexOf(b.name))
            .map((provider) => {
              const { name, active, description, envVars } = provider;
              // Through a Map only the entries of the settings are found; a plain lookup would
              // also answer for inherited names such as `constructor`. Without an address there is
              // no website button.
              const website = new Map(Object.entries(BUILD_SETTINGS.memoryProviderUrls)).get(name);
              return (
                <section key={name} className="memory-provider" aria-label={name}>
                  <header className="ends">
                    <strong>
                      <bdi>{name}</bdi>
                    </strong>
                    {active && <Badge tone="accent">{t('memory.active')}</Badge>}
                    {website && (
                      <IconButton
                        icon="open"
                        label={t('memory.openProviderWebsite')}
                        onClick={() => window.ostrelAPI.openExternal(website)}
                      />
                    )}
                    <span className="fill" />
                    <Button
                      size="small"
                      busy={busy === name}
                      disabled={!!busy && busy !== name}
                      onClick={() => choose(provider)}
                    >
                      {t(active ? 'memory.deactivate' : busy === name ? 'memory.activating' : 'memory.activate')}
                    </Button>
                  </header>
                  <p className="soft">{t(description, { defaultValue: name })}</p>
                  {envVars.length > 0 && (
                    <div className="two">
                      {envVars.map((variable) => (
                        <KeyField key={variable} variable={variable} profile={profile} />
                      ))}
                    </div>
                  )}
                </section>
              );
            })}
        </div>
      )}
    </div>
  );
}

/** Stored values are never shown, so a field is written only after it was typed in: passing through erases nothing. */
function KeyField({ variable, profile }: { variable: string; profile: string }) {
  const { t } = useI18n();
  // Nothing is read again after a save, since the field doesn't show what is stored.
  const { saved, error, save } = useSaving(async () => {});
  // Undefined means that there is nothing to write. An empty string is something typed, so
  // emptying the field after typing does write an empty value.
  const typed = useRef<string>(undefined);
  const [isUnsaved, setUnsaved] = useState(false);
  useUnsavedForm(isUnsaved);

  async function store() {
    const value = typed.current;
    if (value === undefined) return;
    // Taken out before the wait, so that a blur right after Enter finds nothing and doesn't send
    // the same value twice.
    typed.current = undefined;
    if (!(await save(variable, () => window.ostrelAPI.setEnv(variable, value.trim(), profile))))
      typed.current ??= value;
    // Still true if the write failed or if something was typed while it ran; the next blur or
    // Enter sends that.
    setUnsaved(typed.current !== undefined);
  }

  return (
    <Field
      error={error}
      label={
        <>
          <span className="code">{variable}</span>{' '}
          {saved && (
            <span className="note ok" role="status">
              {t('common.saved')}
            </span>
          )}
        </>
      }
    >
      <SecretInput
        placeholder={t('memory.enterEnvKey', { key: variable })}
        onChange={(event) => {
          typed.current = event.target.value;
          setUnsaved(true);
        }}
        // A question only borrows the focus, and may be about to discard what was typed.
        onBlur={({ relatedTarget }) => relatedTarget?.closest('[role="alertdialog"]') || store()}
        onKeyDown={(event) => event.key === 'Enter' && store()}
      />
    </Field>
  );
}
