/*
 * Lets an assignee be picked from the profiles, which are asked for once when the field appears,
 * or nobody at all.
 */
import { useEffect, useState } from 'react';
import type { ProfileSummary } from '../../shared/engine/profiles.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, Select } from '../ui/index.ts';

export function AssigneeField(props: { value: string; disabled?: boolean; onChange(value: string): void }) {
  const { t } = useI18n();
  const [profiles, setProfiles] = useState<ProfileSummary[]>([]);
  useEffect(() => {
    window.ostrelAPI.listProfiles().then(setProfiles, () => {}); // the present assignee is still offered
  }, []);

  // The present value joins the ids in a set: profiles a and b with value c offer a, b and c,
  // while value a adds nothing. An empty value is filtered out, as it has its own option.
  return (
    <Field label={t('kanban.fieldAssignee')}>
      <Select {...props}>
        <option value="">{t('kanban.assigneeNone')}</option>
        {[...new Set([...profiles.map(({ id }) => id), props.value])].filter(Boolean).map((id) => (
          <option key={id} value={id}>
            {profiles.find((profile) => profile.id === id)?.name ?? id}
          </option>
        ))}
      </Select>
    </Field>
  );
}
