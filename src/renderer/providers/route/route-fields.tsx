/*
 * Shows the editor's draft as form fields and, separately, a banner about how its commit stands.
 * Both components read the editor's store, and input goes back through the editor's methods, so
 * the draft has one owner. The only local state is the last key typed into the self-saving field,
 * kept for the model query. A change of provider, address or key thus also changes what the model
 * field asks for.
 */
import { useState } from 'react';
import { namedAddress } from '../../../shared/models/providers.ts';
import { useI18n } from '../../i18n/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import { useStore } from '../../store.ts';
import { Banner, Field, Input, pastes, SecretInput } from '../../ui/index.ts';
import { serverAddressIn } from '../addresses.ts';
import { KeyField } from '../keys/key-field.tsx';
import { ModelField } from '../model-field.tsx';
import { keyVariableOf, keyWaitsForBinding, type RouteDraft, showsAddress } from './draft.ts';
import type { RouteEditor } from './editor.ts';
import { ProviderChoice } from './provider-choice.tsx';
import './route.css';

interface RouteFieldsProps {
  editor: RouteEditor;
  /** No provider is asked for its models while the fields can't be seen. */
  visible?: boolean;
}

/** Provider, address, key and model. They stand in a `Form` that sends with `editor.completeModelEdit`. */
export function RouteFields({ editor, visible = true }: RouteFieldsProps) {
  const { t } = useI18n();
  const { profile, local, ownKeys: keys, edit } = editor;
  const { draft, active, waitingKey, missing, committing, status } = useStore(editor.state);
  const { provider, model, baseUrl } = draft;
  /** In the field that saves itself: its key is for nobody but the vendor whose variable this is. */
  const [typed, setTyped] = useState({ variable: '', key: '' });

  const hasAddress = showsAddress(draft);
  const variable = keyVariableOf(draft, active, local);
  // Decides between two key fields that are never shown together. A waiting key stays in the
  // editor's state until the commit hands it over with its server; the other field works on
  // `ownKeys`, which note the earlier value so that `cancel` can put it back.
  const isWaiting = keyWaitsForBinding(draft, active, local);
  const storedKey = useStore(keys.values, (all) => all[variable] ?? '');
  // `completeModelEdit` fills `missing`, and `edit` drops a field from it once that field is
  // filled, so an error goes away while the user types.
  const errorOf = (field: keyof RouteDraft) => (missing.includes(field) ? t(`providers.missing.${field}`) : undefined);

  // The empty edit changes no field of the draft. It marks the draft as the user's, so a `load`
  // that ends later doesn't replace it.
  function onKeyTyped(key: string): void {
    setTyped({ variable, key });
    edit({});
  }
  // A typed key counts only for the variable it was typed for. With `{ variable: 'A', key: 'x' }`
  // and `B` now in use, the query gets an empty key; back at `A` it gets `x` again.
  const ownKey = typed.variable === variable ? typed.key : '';
  return (
    <fieldset className="stack" disabled={committing !== undefined || status !== 'ready'}>
      <ProviderChoice draft={draft} onChoose={editor.choose} error={errorOf('provider')} />
      {hasAddress && (
        <Field label={t('common.baseUrl')} help={t('settings.customBaseUrlHint')} error={errorOf('baseUrl')}>
          <Input
            className="code"
            spellCheck={false}
            placeholder={t('settings.modelBaseUrlPlaceholder')}
            value={baseUrl}
            onPaste={pastes(serverAddressIn)}
            onChange={({ target }) => edit({ baseUrl: target.value })}
          />
        </Field>
      )}
      {variable && !isWaiting && (
        <KeyField
          key={variable}
          name="key"
          keys={keys}
          variable={variable}
          label={t('settings.apiKeyPlaceholder')}
          placeholder="sk-..."
          help={t(hasAddress ? 'settings.compatApiKeyHint' : 'providers.keyHint', { envVar: variable })}
          onTyped={onKeyTyped}
        />
      )}
      {isWaiting && (
        <Field
          label={t('settings.apiKeyPlaceholder')}
          help={
            storedKey && waitingKey === undefined
              ? t('providers.keyHint', { envVar: variable })
              : t('providers.waitingKeyHint')
          }
        >
          <SecretInput
            name="key"
            className="code"
            placeholder="sk-..."
            value={waitingKey ?? storedKey}
            onChange={({ target }) => {
              // Emptying the box holds an empty string, not undefined, so `??` keeps the box empty
              // instead of bringing the stored key back.
              editor.holdKey(target.value);
              edit({});
            }}
          />
        </Field>
      )}
      <ModelField
        label={t('common.model')}
        placeholder={t('settings.modelNamePlaceholder')}
        help={t('providers.modelHint')}
        error={errorOf('model')}
        value={model}
        onChange={(next) => edit({ model: next })}
        query={{
          provider,
          baseUrl: hasAddress ? baseUrl : namedAddress(provider, baseUrl),
          apiKey: isWaiting ? waitingKey : ownKey,
          profile,
          enabled: visible,
        }}
      />
    </fieldset>
  );
}

/** Why the route isn't in force yet; nothing while there is nothing to say. */
export function RouteNotice({ editor }: { editor: RouteEditor }) {
  const { t } = useI18n();
  const { committing, draft, failure, cause } = useStore(editor.state);
  // The plain `saving` phase shows no banner: `completeModelEdit` has cleared the old failure by
  // then, so the next check returns null.
  if (committing === 'waiting') return <Banner>{t('modelChoice.waiting', { model: draft.model })}</Banner>;
  if (!failure) return null;
  // Only `saveFailed` is explained from its cause; every other code has a text of its own.
  return <Banner tone="bad">{failure === 'saveFailed' ? whyNotSaved(cause) : t(`providers.model.${failure}`)}</Banner>;
}
