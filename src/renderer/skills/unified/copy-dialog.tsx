/*
 * Asks for a name and has the box's skill copied under it. A refusal appears at the field and
 * leaves the dialog open for another try; a success is passed on through `onCopied`, and closing
 * is left to the parent.
 */
import { useState } from 'react';
import type { ManagedSkill } from '../../../shared/boxes/managed-skill-view.ts';
import { useI18n } from '../../i18n/index.ts';
import { Field, FormDialog, Input } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';

const LONGEST_NAME = 80;
/**
 * Codes with a text of their own; any other code, or none, falls back to the general failure.
 */
const REFUSALS = new Map([
  ['skill-name-conflict', 'skills.managedCopyConflict'],
  ['invalid-skill-copy', 'skills.managedCopyInvalid'],
]);

interface CopyDialogProps {
  skill: ManagedSkill;
  context: string;
  onClose(): void;
  onCopied(): void;
}

/** Asks for the name under which a box's skill becomes the user's own. */
export function CopyDialog({ skill, context, onClose, onCopied }: CopyDialogProps) {
  const { t } = useI18n();
  // Cut to the limit of the field: a name of 75 characters with "-personal" makes 84 and loses its
  // last 4.
  const [name, setName] = useState(`${skill.name}-personal`.slice(0, LONGEST_NAME));
  const [errorKey, setErrorKey] = useState<string>();
  const begin = useLatest();

  async function copy(): Promise<void> {
    const isCurrent = begin();
    setErrorKey(undefined);
    // A request that fails is told like any other failed copy.
    const reply: { ok: boolean; code?: string } = await window.ostrelAPI
      .copyIntranetSkill(skill.id, name.trim(), context)
      .catch(() => ({ ok: false }));
    // An answer to an attempt that is no longer the current one changes nothing.
    if (!isCurrent()) return;
    if (reply.ok) onCopied();
    else setErrorKey(REFUSALS.get(reply.code ?? '') ?? 'skills.managedCopyFailed');
  }

  return (
    <FormDialog
      open
      title={t('skills.copyManaged')}
      submitLabel={t('skills.confirmCopyManaged')}
      onSubmit={copy}
      onClose={onClose}
    >
      <p className="soft">{`${skill.name} · ${skill.id}`}</p>
      <Field label={t('skills.managedCopyName')} error={errorKey && t(errorKey)}>
        <Input
          value={name}
          maxLength={LONGEST_NAME}
          spellCheck={false}
          onChange={(event) => {
            setName(event.target.value);
            // The refusal was about the earlier name, so it goes with the first edit.
            setErrorKey(undefined);
          }}
        />
      </Field>
    </FormDialog>
  );
}
