import { useCallback } from 'react';
import type { CronDeliveryTarget } from '../../shared/engine/schedules.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, Select } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';

interface RecipientFieldProps {
  target: CronDeliveryTarget;
  profile: string;
  /** The contact's id there. */
  value: string;
  onChange(userId: string): void;
}

/** To whom of a messenger's contacts results go, where nobody has been chosen yet. */
export function RecipientField({ target: { id, name }, profile, value, onChange }: RecipientFieldProps) {
  const { t } = useI18n();
  const { value: contacts, failure } = useReading(useCallback(() => contactsOf(id, profile), [id, profile]));
  const nobody = contacts?.length === 0;
  return (
    <Field
      label={t('schedules.recipient')}
      help={t(nobody ? 'schedules.noContacts' : value ? 'schedules.recipientKept' : 'schedules.recipientMissing', {
        name,
      })}
      error={failure}
    >
      <Select value={value} onChange={onChange} disabled={!contacts || nobody}>
        <option value="">{t('schedules.chooseRecipient')}</option>
        {contacts?.map((contact) => (
          <option key={contact.id} value={contact.id}>
            {contact.name}
          </option>
        ))}
      </Select>
    </Field>
  );
}

/** Those who were approved by their pairing code, and those whom the messenger's settings let in. */
async function contactsOf(platform: string, profile: string): Promise<{ id: string; name: string }[]> {
  const [reply, { platforms }] = await Promise.all([
    window.ostrelAPI.listApprovedPairings(profile),
    window.ostrelAPI.getMessagingPlatforms(profile),
  ]);
  if (!reply.ok) throw new Error(reply.error);
  const paired = reply.approved.filter((it) => it.platform === platform);
  const settings = platforms.find(({ id }) => id === platform)?.env_vars ?? [];
  const allowed = settings.find(({ key }) => key.endsWith('_ALLOWED_USERS'))?.value?.split(',') ?? [];
  const contacts = new Map(allowed.map((id) => id.trim()).flatMap((id) => (id && id !== '*' ? [[id, id]] : [])));
  for (const { user_id, user_name } of paired) contacts.set(user_id, user_name || user_id);
  return [...contacts].map(([id, name]) => ({ id, name }));
}
