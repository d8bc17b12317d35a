/*
 * Lists the skills that the box manages and lets the user save one as a personal copy under
 * another name. The view made from status and profile decides which banner shows and whether
 * copying is offered; that needs the state "ready". Choosing a skill opens a form with a suggested
 * name, and saving sends it with the view's context. The outcome appears as a single message
 * below.
 */
import { useState } from 'react';
import { type ManagedSkillView, managedSkillView } from '../../../shared/boxes/managed-skill-view.ts';
import { useI18n } from '../../i18n/index.ts';
import { Badge, Banner, Button, Field, Form, Input, SubmitButton } from '../../ui/index.ts';
import type { TabProps } from './use-box.ts';
import { ViewLink } from './view-link.tsx';
import { useWords } from './words.tsx';

/**
 * Refusals that get words of their own; saveCopy gives other codes the general message.
 */
const REFUSALS: Record<string, string> = { 'skill-name-conflict': 'copyConflict', 'invalid-skill-copy': 'copyName' };

export function SkillsTab({ box, snapshot }: TabProps) {
  const { t } = useI18n();
  const { say } = useWords();
  // The copy being named, with the context it was started in; undefined while no form is open. The
  // form shows only as long as that context equals the current one, so a draft begun in one
  // context is not offered in another.
  const [copy, setCopy] = useState<{ id: string; name: string; context?: string }>();
  const [message, setMessage] = useState('');
  // A failed read overrides whatever the status still holds. It yields no rows and no context, so
  // saveCopy returns at once in that case.
  const { state, rows, context }: ManagedSkillView = box.readFailed
    ? { state: 'failed', rows: [] }
    : managedSkillView(box.status, box.profile);

  // Opens the form with a draft, or closes it when called without one. Either way the message of
  // the last attempt goes. Typing calls setCopy directly and leaves the message standing.
  function edit(next?: typeof copy): void {
    setCopy(next);
    setMessage('');
  }

  async function saveCopy(): Promise<void> {
    if (!copy || !context) return;
    setMessage('copying');
    // The name is trimmed here only, so the field keeps what was typed. A rejected call becomes
    // undefined and ends as copyFailed.
    const reply = await window.ostrelAPI.copyIntranetSkill(copy.id, copy.name.trim(), context).catch(() => undefined); // Said below.
    // After a failure the draft stays, so the name can be changed and sent again: a name conflict,
    // for example, shows copyConflict above a form that is still open.
    if (reply?.ok) setCopy(undefined);
    setMessage(reply?.ok ? 'copied' : (REFUSALS[reply?.code ?? ''] ?? 'copyFailed'));
  }

  return (
    <div className="stack">
      <h4>{state === 'ready' ? say('skillCount', { count: rows.length }) : say('skills')}</h4>
      {state === 'failed' && <Banner tone="bad">{t('skills.managedReadFailed')}</Banner>}
      {state === 'partial' && <Banner tone="warn">{t('skills.managedPartial')}</Banner>}
      {state === 'pending' && <Banner>{t('skills.managedPending')}</Banner>}
      <ul className="list" aria-label={say('skillList')}>
        {rows.map(({ id, name, version }) => (
          <li className="row" key={id}>
            <div className="fill">
              <div>{name}</div>
              <div className="note">{`${version} · ${say('managedSource')}`}</div>
            </div>
            {state === 'ready' && (
              <Button
                size="small"
                disabled={box.locked}
                onClick={() => edit({ id, name: `${name}-personal`, context })}
              >
                {say('copy')}
              </Button>
            )}
          </li>
        ))}
        {snapshot.failedSkills?.map(({ id, version, code }) => (
          <li className="row" key={`failed ${id}`}>
            <div className="fill">
              <div>{id}</div>
              <div className="note">{`${version} · ${say(`skillFailure.${code}`)}`}</div>
            </div>
            <Badge tone="warn">{say('state.unavailable')}</Badge>
          </li>
        ))}
      </ul>
      {copy && state === 'ready' && copy.context === context && (
        <Form key={copy.id} onSubmit={saveCopy}>
          <Field label={say('copyLabel')}>
            <Input
              autoFocus
              maxLength={80}
              value={copy.name}
              onChange={(event) => setCopy({ ...copy, name: event.target.value })}
            />
          </Field>
          <div className="ends">
            <SubmitButton disabled={box.locked || !copy.name.trim()}>{say('saveCopy')}</SubmitButton>
            <Button onClick={() => edit()}>{say('cancelCopy')}</Button>
          </div>
        </Form>
      )}
      {message && <p role="status">{say(message)}</p>}
      <p className="soft">{say('managedHint')}</p>
      <ViewLink box={box} target="skills" />
    </div>
  );
}
