import { useCallback, useState } from 'react';
import { allowList } from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Field, Select } from '../ui/index.ts';
import { useLatest } from '../use-latest.ts';
import { useReading } from '../use-reading.ts';
import type { Messenger } from './delivery.ts';

interface RecipientFieldProps {
  target: Messenger;
  profile: string;
  /** The contact's id there; empty while the one who gets them now stays. */
  value: string;
  /** Hears how to read anew who gets them. */
  onChange(userId: string, reread: () => Promise<void>): void;
}

/** To whom of a messenger's contacts results go: one for all jobs, so each field shows who is stored. */
export function RecipientField({ target, profile, value, onChange }: RecipientFieldProps) {
  const { t } = useI18n();
  const { name, home_target_set } = target;
  // `target` is another object whenever the messengers were read again, and what goes with it is read again then, too.
  const read = useCallback(() => recipientsOf(target, profile), [target, profile]);
  const { value: { contacts, now = '' } = {}, failure, reload } = useReading(read);
  const nobody = contacts?.length === 0;
  const chosen = value || now;
  const known = nobody ? 'schedules.noContacts' : chosen ? 'schedules.recipientKept' : 'schedules.recipientMissing';
  if (home_target_set && !chosen) return null; // the engine knows it from elsewhere
  return (
    <Field label={t('schedules.recipient')} help={t(contacts ? known : 'common.loading', { name })} error={failure}>
      <Select value={chosen} onChange={(userId) => onChange(userId, reload)} disabled={!contacts || nobody}>
        {!now && <option value="">{t('schedules.chooseRecipient')}</option>}
        {contacts?.map((contact) => (
          <option key={contact.id} value={contact.id}>
            {contact.name}
          </option>
        ))}
      </Select>
    </Field>
  );
}

interface JobRecipientProps extends Pick<RecipientFieldProps, 'target' | 'profile'> {
  onChosen(): void;
  fail(reason: string): void;
}

/** The same for a job that is there: a choice counts at once. */
export function JobRecipient({ onChosen, fail, ...rest }: JobRecipientProps) {
  /** Only until it is stored, or refused. */
  const [chosen, setChosen] = useState('');
  const begin = useLatest();
  async function choose(userId: string, reread: () => Promise<void>) {
    const isNewest = begin();
    setChosen(userId);
    const { home_env_var: home } = rest.target;
    await window.ostrelAPI.setEnv(home, userId, rest.profile).catch((failure) => fail(refusalOf(failure)));
    await reread();
    if (isNewest()) setChosen('');
    onChosen();
  }
  return <RecipientField {...rest} value={chosen} onChange={choose} />;
}

/** All jobs' results there go to them from now on. Gives the way back, for a job that then can't be made. */
export async function chooseRecipient({ home_env_var: home }: Messenger, userId: string, profile: string) {
  const { [home]: before = '' } = await window.ostrelAPI.getEnv(profile);
  if (before === userId) return undefined; // the gateway needn't start anew for it
  await window.ostrelAPI.setEnv(home, userId, profile);
  return () => window.ostrelAPI.setEnv(home, before, profile);
}

/** Those who were approved by their pairing code, those whom the messenger's settings let in, and who gets them `now`. */
async function recipientsOf({ id: platform, home_env_var: home }: Messenger, profile: string) {
  const [reply, { platforms }, { [home]: now = '' }] = await Promise.all([
    window.ostrelAPI.listApprovedPairings(profile),
    window.ostrelAPI.getMessagingPlatforms(profile),
    window.ostrelAPI.getEnv(profile),
  ]);
  if (!reply.ok) throw new Error(reply.error);
  const paired = reply.approved.filter((it) => it.platform === platform);
  const allowed = platforms.flatMap((it) => (it.id === platform ? allowList(it).userIds : []));
  const ids = [now.trim(), ...allowed].filter((id) => id && id !== '*');
  const contacts = new Map(ids.map((id) => [id, id]));
  for (const { user_id, user_name } of paired) contacts.set(user_id, user_name || user_id);
  return { now, contacts: [...contacts].map(([id, name]) => ({ id, name })) };
}
