/*
 * Shows the form for adding an MCP server and keeps its entries as plain text until they are
 * submitted. On each draw `inputOf` turns the text into the server input and `faultyMcpField`
 * names a field that is wrong, if there is one. Submitting stops at such a field; otherwise it
 * hands the input to `onAdd` and closes the dialog unless a failure comes back.
 */
import { type ChangeEvent, useState } from 'react';
import { faultyMcpField, type McpInputField, type McpServerInput } from '../../../shared/engine/mcp.ts';
import { useI18n } from '../../i18n/index.ts';
import { Choice, Field, FormDialog, Input, SecretInput, TextArea } from '../../ui/index.ts';
import { EMPTY_ADD_FORM, inputOf } from './add-form.ts';

interface AddServerProps {
  /** Answers what went wrong, if anything did. */
  onAdd(input: McpServerInput): Promise<string | undefined>;
  onClose(): void;
}

export function AddServerDialog({ onAdd, onClose }: AddServerProps) {
  const { t } = useI18n();
  const [form, setForm] = useState(EMPTY_ADD_FORM);
  /** What the last attempt found wrong. It is said until that field is right. */
  const [refused, setRefused] = useState<McpInputField>();
  // What `onAdd` answered, as opposed to a fault in a field. The next keystroke in a text field
  // clears it.
  const [error, setError] = useState<string>();
  const faulty = faultyMcpField(inputOf(form));
  // Both conditions are needed. After an attempt with an empty name, `refused` is `name`; once the
  // name is valid, `faulty` moves on to `url`, so the name's message goes and the URL isn't blamed
  // before the next attempt.
  const faultOf = (field: McpInputField) =>
    field === refused && field === faulty && t(`tools.mcpErrors.mcp-invalid-${field}`);
  const bound = (name: keyof typeof form) => ({
    className: 'code',
    spellCheck: false,
    value: form[name],
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      // Entries of the other transport stay in the form when the user switches, and come back on
      // switching again; `inputOf` leaves them out of what is sent.
      setForm({ ...form, [name]: target.value });
      setError(undefined);
    },
  });

  async function submit() {
    // Also set when nothing is faulty, which clears the mark of an earlier attempt.
    setRefused(faulty);
    if (faulty) return;
    const failure = await onAdd(inputOf(form));
    // The dialog stays open with all entries, so the user can correct them and try again.
    if (failure) setError(failure);
    else onClose();
  }

  return (
    <FormDialog
      open
      title={t('tools.mcpAddServer')}
      submitLabel={t('tools.mcpAddServer')}
      unsaved={Object.entries(form).some(([name, value]) => name !== 'type' && value !== '')}
      error={error}
      onSubmit={submit}
      onClose={onClose}
    >
      <Field label={t('tools.mcpName')} error={faultOf('name')}>
        <Input autoFocus {...bound('name')} />
      </Field>
      <Field label={t('tools.mcpTransport')} group>
        <Choice
          value={form.type}
          onChange={(type) => setForm({ ...form, type })}
          options={[
            { value: 'http', label: t('tools.http') },
            { value: 'stdio', label: t('tools.stdio') },
          ]}
        />
      </Field>
      {form.type === 'http' ? (
        <>
          <Field label={t('tools.mcpUrl')} error={faultOf('url')}>
            <Input {...bound('url')} />
          </Field>
          <Field label={t('tools.mcpAuth')} help={t('tools.mcpAuthHint')} error={faultOf('auth')}>
            <SecretInput {...bound('auth')} />
          </Field>
        </>
      ) : (
        <>
          <Field label={t('tools.mcpCommand')} error={faultOf('command')}>
            <Input {...bound('command')} />
          </Field>
          <Field label={t('tools.mcpArgs')} help={t('tools.mcpArgsHint')}>
            <TextArea rows={2} {...bound('argsText')} />
          </Field>
          <Field label={t('tools.mcpEnv')} help={t('tools.mcpEnvHint')} error={faultOf('env')}>
            <TextArea rows={2} {...bound('envText')} />
          </Field>
        </>
      )}
    </FormDialog>
  );
}
