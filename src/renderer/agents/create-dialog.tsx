/*
 * Asks for the name of a new profile and, unless unticked, for a profile to clone, then requests
 * its creation. The typed text is lowercased, and its trimmed form has to fit the name pattern
 * before a request goes out. A refusal about the name shows at its field, another one as the
 * dialog's error. The state lasts as long as the component is mounted, so the page gives each
 * opening a new key.
 */
import { useState } from 'react';
import { PROFILE_NAME, type ProfileCreateResult, type ProfileSummary } from '../../shared/engine/profiles.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Check, Field, FormDialog, Input, Select, toast, useRewritten } from '../ui/index.ts';
import { explain } from './refusals.ts';

interface CreateDialogProps {
  open: boolean;
  profiles: readonly ProfileSummary[];
  /** Offered first as the source of a clone. */
  activeProfile: string;
  onClose(): void;
  /** After every attempt, whatever came of it. */
  onTried(): void;
}

/**
 * Refusals that another name would settle; they go to the name field.
 */
const ABOUT_THE_NAME = ['profile-name-invalid', 'profile-name-reserved', 'profile-exists'];

export function CreateDialog({ open, profiles, activeProfile, onClose, onTried }: CreateDialogProps) {
  const { t } = useI18n();
  const [typed, setTyped] = useState('');
  const [clones, setClones] = useState(true);
  // Read once, on mounting: a switch of profile while the dialog is open doesn't move the choice.
  const [source, setSource] = useState(activeProfile || 'default');
  const [creating, setCreating] = useState(false);
  const [refusal, setRefusal] = useState<string>();

  // A refusal concerned the name as it was, so any edit clears it.
  const take = (text: string) => {
    setTyped(text);
    setRefusal(undefined);
  };
  // Capitals become small while typing, but an input method is left alone until it has finished
  // composing.
  const field = useRewritten(typed, take, (text) => text.toLowerCase());

  const name = typed.trim();
  const isFit = PROFILE_NAME.test(name);

  async function create() {
    // A submit event can come without the button, so being disabled there is not enough.
    if (!isFit) return;
    setRefusal(undefined);
    // Without a source the profile is made from nothing else. A rejected call is turned into a
    // failed result, so both kinds of failure take the same path below.
    const result = await whileBusy(setCreating, () =>
      window.ostrelAPI.createProfile(name, clones ? source : undefined),
    ).catch((failure): ProfileCreateResult => ({ success: false, error: refusalOf(failure) }));
    // A failure without a code is kept as an empty string, because undefined means that nothing
    // was refused.
    if (result.success) onClose();
    else setRefusal(result.error ?? '');
    // The dialog has been told to close by now, so the note about missing keys needs a place
    // outside it.
    if (result.success && result.lacksKeys) toast(t('agents.keysNotCloned', { name }), { durationMs: null });
    onTried();
  }

  const error = refusal === undefined ? undefined : explain(refusal, 'agents.createFailed');
  const isAboutName = ABOUT_THE_NAME.includes(refusal ?? '');
  // An empty field isn't called wrong. An unfit name comes before a refusal, and a refusal about
  // something else leaves the field unmarked.
  const wrongName = name && !isFit ? t('agents.nameHelp') : isAboutName && error;
  return (
    <FormDialog
      open={open}
      onClose={onClose}
      title={t('agents.createTitle')}
      className="profile-dialog"
      onSubmit={create}
      submitLabel={t(creating ? 'agents.creating' : 'agents.create')}
      submitDisabled={!isFit}
      error={!isAboutName && error}
    >
      <Field label={t('agents.nameLabel')} help={t('agents.nameHelp')} error={wrongName}>
        <Input {...field} placeholder={t('agents.namePlaceholder')} spellCheck={false} />
      </Field>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the check is one. */}
      <label className="tick">
        <Check checked={clones} onChange={setClones} />
        {t('agents.cloneConfig')}
      </label>
      {clones && (
        <Field label={t('agents.cloneFromLabel')}>
          <Select value={source} onChange={setSource}>
            {profiles.map((profile) => (
              <option key={profile.id} value={profile.id}>
                {profile.name}
              </option>
            ))}
          </Select>
        </Field>
      )}
    </FormDialog>
  );
}
