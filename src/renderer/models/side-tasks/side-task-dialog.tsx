/*
 * Edits the provider, model and server address of one side task in a local draft, and writes it
 * only on submit. The draft starts from `config` and does not follow it afterwards, so the parent
 * has to mount the dialog under a new key for each opening. On save the route first gets its key
 * settled, then goes to `setAuxiliaryTask`. `onSaved` runs only when the answer is exactly `true`;
 * any other outcome stays in the dialog as an error.
 */
import { useState } from 'react';
import type { AuxiliaryTaskConfig } from '../../../shared/models/auxiliary-tasks.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  addressAfterChoice,
  ModelField,
  missingIn,
  serverAddressIn,
  takesAddress,
  useServerKey,
  withOwnKey,
} from '../../providers/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import { Field, FormDialog, Input, pastes } from '../../ui/index.ts';
import { ProviderSelect } from '../provider-select.tsx';
import { TASK_LABELS } from './labels.ts';

interface SideTaskDialogProps {
  open: boolean;
  config: AuxiliaryTaskConfig;
  profile: string;
  onSaved(): Promise<void>;
  onClose(): void;
}

/** The route of one side task. Made anew for each opening. */
export function SideTaskDialog({ open, config, profile, onSaved, onClose }: SideTaskDialogProps) {
  const { t } = useI18n();
  const [route, setRoute] = useState({ provider: config.provider, model: config.model, baseUrl: config.baseUrl });
  const [failure, setFailure] = useState<string>();
  const { provider, model, baseUrl } = route;
  const hasAddress = takesAddress(provider);
  // Errors on the fields wait for the first press of save. From then on they follow the draft as
  // it is typed, since this is not set back.
  const [checked, setChecked] = useState(false);
  // The engine knows the usual model of a vendor, but nothing of a server of the user's own.
  const missing = hasAddress ? missingIn(route) : [];
  const errorOf = (field: 'baseUrl' | 'model') =>
    checked && missing.includes(field) ? t(`providers.missing.${field}`) : undefined;

  // `formerUrl` is the address as it was stored; it stays put while the user types another
  // `baseUrl`.
  const server = { provider, baseUrl, formerUrl: config.baseUrl };
  // Only `null` brings up the keyless hint; `undefined` does not count as "no key".
  const isKeyless = useServerKey(profile, hasAddress ? server : undefined) === null;

  /** Under the plain name "custom" the engine would send the general keys to a server that nobody meant them for. */
  async function withItsKey() {
    // A route without an address, or with nothing but blanks in it, has no server to bind to and
    // goes through `withOwnKey` instead.
    if (!hasAddress || !baseUrl.trim()) return withOwnKey(route, profile);
    const bound = await window.ostrelAPI.bindPersonalProvider({ ...route, formerUrl: config.baseUrl }, profile);
    // If no bound name comes back, the provider stays as it was chosen.
    return { ...route, provider: bound ?? provider };
  }

  async function save() {
    setChecked(true);
    if (!open || missing.length > 0) return; // While it fades out, its button is still there.
    setFailure(undefined);
    // The key is settled first because its result decides which provider is stored. A failure in
    // either step reaches the same `catch`, and what `whyNotSaved` returns then takes the place of
    // the answer.
    const answer = await withItsKey()
      .then((saved) => window.ostrelAPI.setAuxiliaryTask(config.task, saved, profile))
      .catch(whyNotSaved);
    // An empty or false answer carries no reason to show, so the general message stands in for it.
    if (answer === true) await onSaved();
    else setFailure(answer || t('setup.saveFailed'));
  }

  return (
    <FormDialog
      open={open}
      onClose={onClose}
      title={`${t('constants.auxiliaryTitle')} - ${t(TASK_LABELS[config.task].name)}`}
      submitLabel={t('common.save')}
      onSubmit={save}
      unsaved={provider !== config.provider || model !== config.model || baseUrl !== config.baseUrl}
      error={failure}
    >
      <Field label={t('constants.auxiliaryProviderLabel')}>
        <ProviderSelect
          autoLabel="constants.auxiliaryAuto"
          value={provider}
          onChange={(next) => setRoute({ model, provider: next, baseUrl: addressAfterChoice(next, baseUrl) })}
        />
      </Field>
      {hasAddress && (
        <Field
          label={t('constants.auxiliaryBaseUrlLabel')}
          help={isKeyless && t('models.sideTaskKeyless')}
          error={errorOf('baseUrl')}
        >
          <Input
            className="code"
            spellCheck={false}
            placeholder="https://…"
            value={baseUrl}
            onPaste={pastes(serverAddressIn)}
            onChange={({ target }) => setRoute({ ...route, baseUrl: target.value })}
          />
        </Field>
      )}
      {provider !== 'auto' && (
        <ModelField
          label={t('constants.auxiliaryModelLabel')}
          placeholder={t('models.sideTaskModelPlaceholder')}
          error={errorOf('model')}
          value={model}
          onChange={(next) => setRoute({ ...route, model: next })}
          query={{ provider, baseUrl: hasAddress ? baseUrl : undefined, profile, enabled: open }}
        />
      )}
    </FormDialog>
  );
}
