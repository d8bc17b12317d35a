/*
 * Shows the form that adds a saved model or changes one, and hands it to `saveModel`. All fields
 * live in one form object that changes through `edit`, while the rules for addresses, guessed
 * providers and wrong fields come from `form.ts`. Stored keys are read from the profile's
 * environment and shown without being copied into the form, so an untouched key stays undefined
 * there. A failed save keeps the dialog open with everything that was typed.
 */
import { useEffect, useState } from 'react';
import { isSameHost } from '../../../shared/models/model-route.ts';
import { namedAddress } from '../../../shared/models/providers.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  isCustomProvider,
  ModelField,
  providerLabelKey,
  serverAddressIn,
  takesAddress,
  useServerKey,
} from '../../providers/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import { Field, FormDialog, Input, pastes, SecretInput, Select, toast } from '../../ui/index.ts';
import { isKeptByCatalog, isNamedByCatalog } from '../library/rows.ts';
import { ProviderSelect } from '../provider-select.tsx';
import { ContextWindowAccountEditor } from './context-account.tsx';
import {
  formOf,
  isElsewhere,
  type ModelForm,
  mayLinkAccount,
  needsAddress,
  storedKeyOf,
  vendorVariableOf,
  withAddress,
  withChosenProvider,
  wrongFields,
} from './form.ts';
import { saveModel } from './save-model.ts';

interface ModelEditorProps {
  open: boolean;
  profile: string;
  /** The engine runs on this machine. One elsewhere keeps a model's route only. */
  local: boolean;
  /** Absent for a new model. */
  row?: ListedModel;
  /** The user comes to mend the key. */
  atKey?: boolean;
  onClose(): void;
  /**
   * Called right after `onClose`, once the save has gone through.
   */
  onSaved(): void;
}

/** Adds a saved model or changes one. Made anew for each opening. */
export function ModelEditor({ open, profile, local, row, atKey, onClose, onSaved }: ModelEditorProps) {
  const { t } = useI18n();
  // Built from the row at mounting. A later change of `row` doesn't replace what stands in the
  // fields.
  const [form, setForm] = useState(() => formOf(row));
  const [env, setEnv] = useState<Readonly<Record<string, string>>>({});
  const [checked, setChecked] = useState(false);
  const [failure, setFailure] = useState<unknown>();
  // Stays true after the first edit, even if the old text is typed back.
  const [edited, setEdited] = useState(false);

  // Takes a function of the old form, since one edit may change several fields: a new address can
  // also bring a guessed provider. Changes must pass through here to count as unsaved.
  function edit(next: (old: ModelForm) => ModelForm): void {
    setEdited(true);
    setForm(next);
  }
  const change = (changes: Partial<ModelForm>) => edit((old) => ({ ...old, ...changes }));

  useEffect(() => {
    window.ostrelAPI.getEnv(profile).then(
      setEnv,
      () => {}, // The field stays empty, and the stored key as it is.
    );
  }, [profile]);

  async function handleSave() {
    // Set before the check, so that an attempt stopped by wrong fields also marks them.
    setChecked(true);
    setFailure(undefined);
    if (!open || wrongFields(form, row).length > 0) return; // While it fades out, its button is still there.
    try {
      const name = await saveModel(form, row, profile, local);
      // Both calls wait for the save. If `saveModel` throws, neither runs and the catch shows the
      // reason in the open dialog.
      onClose();
      onSaved();
      // Its row may lie below all others, or be filtered out.
      const news = name === form.name.trim() ? 'models.registryAdded' : 'models.savedAlready';
      // The name that comes back picks the words. If " Mine " was typed and "Mine" comes back, the
      // model is reported as added; another name is reported as saved already, and an empty one
      // brings no toast.
      if (name) toast(t(news, { name }), { id: 'model-added', tone: 'ok' });
    } catch (error) {
      console.warn('[models] the model was not saved', error);
      setFailure(error);
    }
  }

  const { provider, baseUrl } = form;
  // Worked out from the current form, so a mark disappears as soon as its field is mended, without
  // another attempt to save.
  const wrong = checked ? wrongFields(form, row) : [];
  const optional = (label: string) => `${t(label)} (${t('common.optional')})`;
  // A row named by the catalog has its name locked, and its provider, address, key and model
  // fields are left out. On a local engine the context window can still be set.
  const isFixed = row !== undefined && isNamedByCatalog(row);
  const isCustom = isCustomProvider(provider);
  // Empty for a row with a managed endpoint whose provider is unchanged. The key field is shown
  // for a custom provider or where this names a variable.
  const variable = vendorVariableOf(form, row, local);
  // While the provider is still the saved one, the key lookup also learns the saved address, so it
  // can tell an edited address from a new server. After a change of provider the old address is
  // left out.
  const former = row?.provider === provider ? { formerUrl: row.baseUrl, movesServer: true } : {};
  // Hooks have to run on each render, so a case without a lookup passes undefined instead of
  // skipping the call.
  const found = useServerKey(profile, local && isCustom ? { provider, baseUrl, ...former } : undefined);
  // For an engine elsewhere the key is looked up under the names derived from the saved row. The
  // hosts must match, so that a key kept for one server isn't shown once the address leads to
  // another.
  const keptFar = !local && isCustom && row && isSameHost(row.baseUrl, baseUrl) ? storedKeyOf(row, env) : undefined;
  // The vendor's variable goes first, then the one found for the server, then the key kept far
  // away. With no vendor variable, `found` as "K" and K holding "abc", the field shows "abc". A
  // typed key goes before all of these, and because that test is also `??`, a field emptied by
  // hand stays empty.
  const storedKey = env[variable || (found ?? '')] ?? keptFar ?? '';
  // Names the variable in the hint below the key. A vendor's variable is named at any time, but a
  // server's just while its stored key is shown untouched; once the user types, the general hint
  // takes its place.
  const storedAs = variable || (form.key === undefined && storedKey && found);
  // `withAddress` marks a provider as guessed. Picking one by hand makes it chosen, which removes
  // the tag and keeps later addresses from changing the provider.
  const guessTag = form.providerIs === 'guessed' && <span className="note soft">&nbsp;{t('models.guessed')}</span>;
  // Context window and vision are offered for a local engine alone. The account editor also needs
  // the form to match the saved row in provider, model, address and window: with 8192 saved,
  // typing 4096 hides it and typing 8192 again brings it back.
  return (
    <FormDialog
      open={open}
      onClose={onClose}
      title={t(row ? 'models.editModel' : 'models.addModel')}
      submitLabel={t(row ? 'models.update' : 'models.addModel')}
      onSubmit={handleSave}
      unsaved={edited}
      error={failure !== undefined && whyNotSaved(failure)}
    >
      <Field
        label={t('models.displayName')}
        help={isFixed && t('models.fromCatalog')}
        error={wrong.includes('name') && t('models.nameRequired')}
      >
        <Input
          disabled={isFixed}
          placeholder={t('models.namePlaceholder')}
          value={form.name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </Field>
      {!isFixed && (
        <>
          <Field
            label={
              <>
                {t('common.provider')}
                {guessTag}
              </>
            }
          >
            <ProviderSelect value={provider} onChange={(next) => edit((old) => withChosenProvider(old, next))} />
          </Field>
          <Field
            label={needsAddress(form, row) ? t('common.baseUrl') : optional('common.baseUrl')}
            help={t('models.customProviderHint')}
            error={
              wrong.includes('baseUrl') &&
              (isElsewhere(form, row)
                ? t('models.addressElsewhere', {
                    provider: t(providerLabelKey(provider)),
                    server: t('constants.customProvider'),
                  })
                : t('providers.missing.baseUrl'))
            }
          >
            <Input
              className="code"
              spellCheck={false}
              placeholder={t('models.baseUrlPlaceholder')}
              value={baseUrl}
              onPaste={pastes(serverAddressIn)}
              onChange={({ target: { value } }) => edit((old) => withAddress(old, value))}
            />
          </Field>
          {(isCustom || variable) && (
            <Field
              label={optional('models.apiKeyLabel')}
              help={
                storedAs
                  ? t('providers.keyHint', { envVar: storedAs })
                  : t(local ? 'providers.waitingKeyHint' : 'models.apiKeyHint')
              }
            >
              <SecretInput
                autoFocus={atKey}
                placeholder="sk-…"
                value={form.key ?? storedKey}
                onChange={({ target }) => change({ key: target.value })}
              />
            </Field>
          )}
          <ModelField
            label={t('models.modelId')}
            placeholder={t('models.modelIdPlaceholder')}
            error={wrong.includes('model') ? t('models.nameRequired') : undefined}
            value={form.model}
            onChange={(model) => change({ model })}
            query={{
              provider,
              baseUrl: takesAddress(provider) ? baseUrl : namedAddress(provider, baseUrl),
              apiKey: form.key,
              profile,
              enabled: open,
            }}
          />
        </>
      )}
      {local && (
        <>
          <Field label={optional('models.contextWindowLabel')} help={t('models.contextWindowHint')}>
            <Input
              type="number"
              min={0}
              step={1024}
              placeholder={t('models.contextWindowPlaceholder')}
              value={form.contextLength}
              onChange={({ target }) => change({ contextLength: target.value })}
            />
          </Field>
          {row && mayLinkAccount(form, row) && <ContextWindowAccountEditor id={row.id} profile={profile} />}
          {!(row && isKeptByCatalog(row)) && (
            <Field label={optional('models.supportsVisionLabel')} help={t('models.supportsVisionHint')}>
              <Select value={form.vision} onChange={(vision) => change({ vision: vision as ModelForm['vision'] })}>
                <option value="auto">{t('models.supportsVisionAuto')}</option>
                <option value="true">{t('models.supportsVisionYes')}</option>
                <option value="false">{t('models.supportsVisionNo')}</option>
              </Select>
            </Field>
          )}
        </>
      )}
    </FormDialog>
  );
}
