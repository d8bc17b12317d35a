/*
 * Lists the pooled keys by provider, with a form to add one and a button on each row to remove it.
 * The pool belongs to the parent, which passes it in as a `Reading`; kept here are only the draft
 * of the new key and the flag for a removal under way. Adding and removing both go to the engine
 * and then reload the pool, even after a failure, so the rows follow the engine's list and not a
 * local guess.
 */
import { useState } from 'react';
import type { CredentialPoolEntry } from '../../../shared/models/model-change.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, isVisibleProviderEntry, PROVIDERS, providerLabelKey } from '../../providers/index.ts';
import { whyNotSaved } from '../../refusal.ts';
import {
  Button,
  classes,
  Form,
  Input,
  KEEPS_FOCUS,
  LoadFailure,
  SecretInput,
  Select,
  SubmitButton,
  toast,
} from '../../ui/index.ts';
import type { Reading } from '../../use-reading.ts';
import { withoutSent } from '../../without-sent.ts';
import { maskedSecret, removePoolEntry, secretOf } from './pool-entries.ts';

/**
 * Worked out once, when the module loads. `auto` is left out because a key has to be filed under a
 * definite provider.
 */
const CHOICES = PROVIDERS.options.filter(({ value }) => value !== 'auto' && isVisibleProviderEntry(value));

interface CredentialPoolProps {
  profile: string;
  pool: Reading<Record<string, CredentialPoolEntry[]>>;
}

/** Several keys of one provider, which the engine uses in turn. */
export function CredentialPool({ profile, pool }: CredentialPoolProps) {
  const { t } = useI18n();
  const [{ provider, key, label }, setNew] = useState({ provider: '', key: '', label: '' });
  const [removing, setRemoving] = useState(false);
  // Blanks alone are no key: three spaces trim to an empty string and leave the button disabled.
  // The label may stay empty.
  const isComplete = provider !== '' && key.trim() !== '';
  // `void` makes this return `undefined`, so in `handleAddPoolKey` a refusal is told apart from
  // the `true` of a success.
  const sayFailed = (failure: unknown) => void toast(whyNotSaved(failure), { id: 'credential-pool', tone: 'bad' });
  const labelName = t('settings.labelPlaceholder', { optional: t('common.optional') });

  async function handleAddPoolKey() {
    if (!isComplete) return false;
    // With a handler for each outcome the promise does not reject, so the reload below runs either
    // way.
    const isAdded = await window.ostrelAPI
      .addCredentialPoolEntry(provider, key.trim(), label.trim(), profile)
      .then(() => true, sayFailed);
    // The user may have typed on while the request ran, so `withoutSent` gets the present text
    // along with the text that was sent. The provider stays chosen, ready for another key.
    if (isAdded) setNew((now) => ({ ...now, key: withoutSent(now.key, key), label: withoutSent(now.label, label) }));
    await pool.reload();
    return isAdded === true;
  }

  // `detail` is the browser's click count: 1 for a single click, 2 for the second of a double one.
  // A press from the keyboard has 0 and so passes the check.
  async function handleRemovePoolKey(from: string, entry: CredentialPoolEntry, { detail }: { detail: number }) {
    if (removing || detail > 1) return; // The second press of a double one would meet the row that has moved up.
    // The failure is told before the reload, and the reload is part of the awaited work, so
    // `removing` also covers the time in which the old rows are still on screen.
    await whileBusy(setRemoving, () => removePoolEntry(from, entry, profile).catch(sayFailed).then(pool.reload));
  }

  // A pool that has not been read gives no groups, and a provider whose last key is gone loses its
  // heading too.
  const groups = Object.entries(pool.value ?? {}).filter(([, entries]) => entries.length > 0);
  return (
    <section className={classes('key-section', KEEPS_FOCUS)}>
      <div>
        <h3>{t('settings.sections.credentialPool')}</h3>
        <p className="note soft">{t('settings.poolHint')}</p>
      </div>
      <Form className="pool-form" onSubmit={handleAddPoolKey}>
        <Select
          aria-label={t('common.provider')}
          value={provider}
          onChange={(next) => setNew({ provider: next, key, label })}
        >
          <option value="">{t('common.provider')}</option>
          {CHOICES.map((choice) => (
            <option key={choice.value} value={choice.value}>
              {t(choice.label)}
            </option>
          ))}
        </Select>
        <SecretInput
          aria-label={t('settings.apiKeyPlaceholder')}
          placeholder={t('settings.apiKeyPlaceholder')}
          value={key}
          onChange={({ target }) => setNew({ provider, key: target.value, label })}
        />
        <Input
          aria-label={labelName}
          placeholder={labelName}
          value={label}
          onChange={({ target }) => setNew({ provider, key, label: target.value })}
        />
        <SubmitButton kind={undefined} disabled={!isComplete}>
          {t('settings.add')}
        </SubmitButton>
      </Form>
      {!pool.value && pool.failure !== undefined && (
        <LoadFailure onRetry={pool.reload}>{t('providers.poolLoadFailed')}</LoadFailure>
      )}
      {groups.map(([id, entries]) => (
        <div key={id} className="pool-group">
          <h4 className="ends">
            <BrandLogo provider={id} size={20} />
            {t(providerLabelKey(id))}
          </h4>
          {entries.map((entry, index) => (
            <div key={entry.id ?? index} className="row still">
              <bdi className="fill cut">{entry.label || `${t('settings.keyLabel')} ${index + 1}`}</bdi>
              <span className="code soft">{secretOf(entry) ? maskedSecret(secretOf(entry)) : t('settings.empty')}</span>
              <Button kind="quiet" size="small" onClick={(press) => handleRemovePoolKey(id, entry, press)}>
                {t('settings.remove')}
              </Button>
            </div>
          ))}
        </div>
      ))}
    </section>
  );
}
