import { useCallback, useState } from 'react';
import { allowList } from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Field, Select } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';
import type { Messenger } from './delivery.ts';

interface RecipientFieldProps {
  target: Messenger;
  profile: string;
  /** The contact's id there; empty while the one who gets them now stays. */
  value: string;
  onChange(userId: string): void;
}

/** To whom of a messenger's contacts results go. */
export function RecipientField({ target, profile, value, onChange }: RecipientFieldProps) {
  const { t } = useI18n();
  const { id, name, home_target_set, home_env_var: home } = target;
  const read = useCallback(() => recipientsOf(id, home, profile), [id, home, profile]);
  const { value: { contacts, now = '' } = {}, failure } = useReading(read, { staysMeanwhile: false });
  const nobody = contacts?.length === 0;
  const chosen = value || now;
  const known = nobody ? 'schedules.noContacts' : chosen ? 'schedules.recipientKept' : 'schedules.recipientMissing';
  if (home_target_set && !chosen) return null; // the engine knows it from elsewhere
  return (
    <Field label={t('schedules.recipient')} help={t(contacts ? known : 'common.loading', { name })} error={failure}>
      <Select value={chosen} onChange={onChange} disabled={!contacts || nobody}>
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
  const [chosen, setChosen] = useState('');
  function choose(userId: string) {
    const before = chosen;
    setChosen(userId);
    window.ostrelAPI.setEnv(rest.target.home_env_var, userId, rest.profile).then(onChosen, (failure) => {
      setChosen(before);
      fail(refusalOf(failure));
    });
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
async function recipientsOf(platform: string, home: string, profile: string) {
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
