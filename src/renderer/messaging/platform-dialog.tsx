/*
 * Edits one platform's variables and toolsets as drafts laid over its stored record, and tests the
 * platform as it is stored. Edits stay in component state until the form is submitted. On each
 * render the drafts are compared with the record, and the differences decide what is sent, whether
 * the form counts as unsaved and whether the test button works. A successful save closes the
 * dialog, while a refused one leaves it open with its drafts and the reason.
 */
import { useState } from 'react';
import {
  type MessagingPlatform,
  type MessagingPlatformUpdate,
  mendedLists,
  settingText,
} from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { Badge, Button, Disclosure, FormDialog } from '../ui/index.ts';
import { ToolsetField } from './toolset-field.tsx';
import { VariableField } from './variable-field.tsx';
import { failureText, platformName } from './words.ts';

interface PlatformDialogProps {
  platform: MessagingPlatform;
  profile: string;
  save(update: MessagingPlatformUpdate): Promise<void>;
  onClose(): void;
}

/** Sends only what was changed (`save` adds the lists that it mends), so that a secret it never saw stays as it is. */
export function PlatformDialog({ platform, profile, save, onClose }: PlatformDialogProps) {
  const { t } = useI18n();
  // Keyed by variable. An undefined entry means unchanged, while an empty string is a real change
  // and is sent.
  const [drafts, setDrafts] = useState<Record<string, string | undefined>>({});
  const [tools, setTools] = useState<Record<string, boolean>>({});
  const [error, setError] = useState('');
  const [tested, setTested] = useState<{ ok: boolean; text: string }>();
  const name = platformName(platform, t);
  const mended = mendedLists(platform);

  // An edit that was taken back leaves its key in `drafts` with the value undefined, so such
  // entries are dropped here.
  const env = Object.entries(drafts).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, settingText(key, value)]],
  );
  // A toolset is sent when its switch stands opposite to the record. With `enabled` true, an entry
  // of false gives [key, false], while true or no entry gives nothing, so switching twice is no
  // change.
  const toolsets = platform.toolsets.flatMap(({ key, enabled }) => (tools[key] === !enabled ? [[key, !enabled]] : []));
  const unsaved = env.length + toolsets.length > 0;

  const submit = () =>
    save({ env: Object.fromEntries(env), toolsets: Object.fromEntries(toolsets) }).then(onClose, (failure) =>
      setError(failureText(failure, t)),
    );

  async function test() {
    // The former result goes first, so that it isn't taken for the answer to this run.
    setTested(undefined);
    try {
      const { ok, state, message } = await window.ostrelAPI.testMessagingPlatform(platform.id, profile);
      const said = state === 'disabled' ? t('gateway.platformDisabled', { name }) : t(`gateway.tested.${state}`);
      setTested({ ok, text: message || said });
    } catch (failure) {
      setTested({ ok: false, text: failureText(failure, t) });
    }
  }

  // Runs for the plain variables and again for the advanced ones. A mended list is shown as if it
  // were the stored value and is no draft, which is why the submit button looks at `mended` as
  // well as `unsaved`.
  const fields = (advanced: boolean) =>
    platform.env_vars
      .filter((variable) => variable.advanced === advanced)
      .map((variable) => (
        <VariableField
          key={variable.key}
          variable={{ ...variable, value: mended[variable.key] ?? variable.value }}
          draft={drafts[variable.key]}
          onChange={(draft) => setDrafts({ ...drafts, [variable.key]: draft })}
        />
      ));

  return (
    <FormDialog
      open
      title={name}
      submitLabel={t('common.save')}
      submitDisabled={!unsaved && Object.keys(mended).length === 0}
      unsaved={unsaved}
      error={error}
      onSubmit={submit}
      onClose={onClose}
      actions={
        <>
          <Button data-tip={t('gateway.testTooltip')} disabled={unsaved} onClick={test}>
            {t('gateway.test')}
          </Button>
          <span role="status" className={tested?.ok ? 'note soft' : 'note bad'}>
            {unsaved ? <Badge>{t('gateway.unsaved')}</Badge> : tested?.text}
          </span>
        </>
      }
    >
      {fields(false)}
      {fields(true).length > 0 && <Disclosure summary={t('gateway.advanced')}>{fields(true)}</Disclosure>}
      <h3>{t('gateway.capabilities')}</h3>
      <div className="list">
        {platform.toolsets.map(({ key, enabled }) => (
          <ToolsetField
            key={key}
            toolset={key}
            enabled={tools[key] ?? enabled}
            onChange={(on) => setTools((old) => ({ ...old, [key]: on }))}
          />
        ))}
      </div>
    </FormDialog>
  );
}
