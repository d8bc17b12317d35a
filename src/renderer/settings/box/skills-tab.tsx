/*
 * Lists the skills that the box brought, then those that failed, and lets the user make a copy of
 * one under a new name. The tab remembers which skill is being copied and in which context;
 * CopyForm opens below that row, sends the request through the box's shared action and reports
 * back through onClose. A made copy replaces the form with a banner, a cancelled one just removes
 * it.
 */
import { useState } from 'react';
import { type ManagedSkillView, managedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Field, Form, Icon, Input, SubmitButton } from '../../ui/index.ts';
import { ManagedRow, StatusMark } from './rows.tsx';
import type { Box } from './use-box.ts';
import { ViewLink } from './view-link.tsx';
import { useWords } from './words.ts';

/**
 * From the code of a refused copy to the key of its words. A code that isn't here, or no reply at
 * all, ends as 'copyFailed'.
 */
const REFUSALS: Record<string, string> = { 'skill-name-conflict': 'copyConflict', 'invalid-skill-copy': 'copyName' };

/** Also without a snapshot: what was brought works away from the office too. */
export function SkillsTab({ box }: { box: Box }) {
  const { t } = useI18n();
  const { say } = useWords();
  // One copy at a time: pressing the button of another row replaces it. With isMade the form is
  // gone and the banner stands.
  const [copy, setCopy] = useState<{ id: string; context?: string; isMade?: boolean }>();
  // A failed reading gives no rows and no context, even while box.status still holds an older
  // snapshot, so the count and the copy buttons go too. The failed skills below still come from
  // that snapshot.
  const { state, rows, context }: ManagedSkillView = box.readFailed
    ? { state: 'failed', rows: [] }
    : managedSkillView(box.status, box.profile);
  const { failedSkills = [], features } = box.status.snapshot ?? {};
  // A copy counts only in the context where it was begun. When the box moves to another, neither
  // the form nor the banner is shown for it.
  const shown = context && copy?.context === context ? copy : undefined;
  const book = <Icon name="book" />;

  return (
    <div className="stack">
      <div className="ends">
        <h3 className="fill">{context ? say('skillCount', { count: rows.length }) : say('skills')}</h3>
        {features?.skills.state === 'preparing' && <StatusMark standing="running">{say('state.preparing')}</StatusMark>}
      </div>
      {state === 'failed' && <Banner tone="bad">{t('skills.managedReadFailed')}</Banner>}
      {state === 'partial' && <Banner tone="warn">{t('skills.managedPartial')}</Banner>}
      {state === 'pending' && <Banner>{t('skills.managedPending')}</Banner>}
      {rows.length + failedSkills.length > 0 && (
        <ul className="list" aria-label={say('skillList')}>
          {rows.flatMap(({ id, name, version }) => [
            <ManagedRow key={id} mark={book} name={name} note={`${version} · ${say('managedSource')}`}>
              {context && (
                <Button size="small" disabled={box.locked} onClick={() => setCopy({ id, context })}>
                  {say('copy')}
                </Button>
              )}
            </ManagedRow>,
            shown?.id === id && !shown.isMade && context && (
              <li key={`copy ${id}`}>
                <CopyForm
                  box={box}
                  skill={{ id, name, context }}
                  onClose={(isMade) => setCopy(isMade ? { ...shown, isMade } : undefined)}
                />
              </li>
            ),
          ])}
          {failedSkills.map(({ id, version, code }) => (
            <ManagedRow
              key={`failed ${id}`}
              mark={book}
              name={id}
              problem={`${version && `${version} · `}${say(`skillFailure.${code}`)}`}
            >
              <StatusMark standing="warn">{say('state.unavailable')}</StatusMark>
            </ManagedRow>
          ))}
        </ul>
      )}
      {shown?.isMade && <Banner tone="ok">{say('copied')}</Banner>}
      <p className="note soft">{say('managedHint')}</p>
      <ViewLink box={box} target="skills" />
    </div>
  );
}

interface CopyFormProps {
  box: Box;
  skill: { id: string; name: string; context: string };
  /**
   * True once the copy is made, false when the user cancels. A refusal doesn't call it, so the
   * form stays open with the typed name.
   */
  onClose(isMade: boolean): void;
}

function CopyForm({ box, skill, onClose }: CopyFormProps) {
  const { say } = useWords();
  // A skill named 'notes' is offered as 'notes-personal'.
  const [name, setName] = useState(`${skill.name}-personal`);
  const [refusal, setRefusal] = useState('');
  // A rejected call is turned into no reply here, so that its words stand at the field; thrown on,
  // it would set the box's general error instead.
  const save = box.action('copy', async () => {
    const reply = await window.ostrelAPI.copyIntranetSkill(skill.id, name.trim(), skill.context).catch(() => undefined); // Said below.
    if (reply?.ok) onClose(true);
    else setRefusal(REFUSALS[reply?.code ?? ''] ?? 'copyFailed');
    // The reply isn't a box status. Undefined makes the request leave the held status as it is.
    return undefined;
  });
  // While the copy is under way save.disabled is false, so that the pressed button keeps the
  // focus; box.locked is what stops a second request. A name of nothing but spaces sends none.
  return (
    <Form onSubmit={() => !box.locked && name.trim() && save.onClick()}>
      <Field label={say('copyLabel')} error={refusal && say(refusal)}>
        <Input
          autoFocus
          className="code"
          maxLength={80}
          readOnly={save.busy}
          value={name}
          onChange={(event) => {
            setName(event.target.value);
            setRefusal('');
          }}
        />
      </Field>
      <div className="ends">
        <Button size="small" disabled={box.working} onClick={() => onClose(false)}>
          {say('cancelCopy')}
        </Button>
        <SubmitButton size="small" disabled={save.disabled || !name.trim()}>
          {say(save.busy ? 'copying' : 'saveCopy')}
        </SubmitButton>
      </div>
    </Form>
  );
}
