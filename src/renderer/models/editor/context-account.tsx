/*
 * Lets the user pick the account whose context window a saved model gets. An offer with a token
 * and choices is fetched on mounting, and saving spends that token to bind the chosen provider.
 * The model list is then read again, and the link counts as saved once the model's row names that
 * provider. The outcome replaces the whole `Link` state, which decides between form, notes and
 * success banner.
 */
import { useEffect, useState } from 'react';
import type { ContextAccountOffer } from '../../../shared/models/saved-model.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, Select } from '../../ui/index.ts';

/**
 * An undefined offer means that none was fetched or that the last outcome carried none; the form
 * is then hidden.
 */
interface Link {
  offer?: ContextAccountOffer | null;
  /** The label of the account that the library confirms. */
  savedAs?: string;
  failure?: 'models.contextAccountSaveFailed' | 'models.contextAccountUnconfirmed';
}

async function link(id: string, token: string, provider: string, profile: string): Promise<Link> {
  const api = window.ostrelAPI;
  try {
    if (!(await api.bindModelContextAccount(token, provider))) {
      // The token is spent: another try needs a new offer.
      return { failure: 'models.contextAccountSaveFailed', offer: await api.getModelContextAccount({ id }, profile) };
    }
    // A successful bind isn't taken as proof. The row must be found again, not be marked
    // unavailable in the catalog, and carry the chosen provider.
    const row = (await api.listModels(profile)).find((it) => it.id === id && it.catalogAvailable !== false);
    if (row?.linkedContextAccount?.provider === provider) return { savedAs: row.linkedContextAccount.label };
  } catch (error) {
    console.warn('[models] the account link is unconfirmed', error);
  }
  // Reached after a thrown error or a row that doesn't match. The binding may have taken effect
  // all the same, so this says unconfirmed and not failed.
  return { failure: 'models.contextAccountUnconfirmed' };
}

/** Where several accounts share a saved model's server, the user says which of them gets its context window. */
export function ContextWindowAccountEditor({ id, profile }: { id: string; profile: string }) {
  const { t } = useI18n();
  const [{ offer, savedAs, failure }, setLink] = useState<Link>({});
  const [chosen, setChosen] = useState('');
  const [saving, setSaving] = useState(false);

  useEffect(() => {
    // Keeps a slow answer for a former id or profile from replacing the present one.
    let current = true;
    window.ostrelAPI.getModelContextAccount({ id }, profile).then(
      (answer) => current && setLink({ offer: answer }),
      () => {}, // Then nothing is offered.
    );
    return () => {
      current = false;
    };
  }, [id, profile]);

  async function save(token: string) {
    // Drops the message of the last try but keeps the offer, so the form stays in place while
    // saving.
    setLink({ offer });
    setLink(await whileBusy(setSaving, () => link(id, token, chosen, profile)));
    setChosen('');
  }

  if (savedAs) return <Banner tone="ok">{t('models.contextAccountSaved', { account: savedAs })}</Banner>;
  // An offer without choices counts as having no token, which hides the form.
  const token = offer?.choices.length ? offer.token : undefined;
  return (
    <>
      {offer && token && (
        <Field label={t('models.contextAccountLabel')}>
          <div className="ends">
            <Select className="fill" disabled={saving} value={chosen} onChange={setChosen}>
              <option value="">{t('models.contextAccountChoose')}</option>
              {offer.choices.map(({ provider, label }) => (
                <option key={provider} value={provider}>
                  {label}
                </option>
              ))}
            </Select>
            <Button disabled={!chosen} busy={saving} onClick={() => save(token)}>
              {t('models.contextAccountSave')}
            </Button>
          </div>
        </Field>
      )}
      {!token && offer?.menuProviders.length === 0 && (
        <p className="note soft">{t('models.contextAccountUnavailable')}</p>
      )}
      {failure && <Banner tone="bad">{t(failure)}</Banner>}
    </>
  );
}
