/*
 * Lets the user edit the port and the WebSocket address and stores them through
 * `window.ostrelAPI`. The hook lays what was typed over what the status reports, so a field
 * follows the status until it is edited. Saving sends just the edited fields. The form only draws
 * what the hook returns; its caller holds that state and can save as well.
 */
import { useState } from 'react';
import type { KavrinStatus } from '../../shared/office.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, Form, Input, SubmitButton } from '../ui/index.ts';

const NO_FAULTS = { port: false, address: false };

/** Where the two programs listen from their next start on: what is stored, and what was typed since. */
export function useOfficeAddresses(status: KavrinStatus | undefined, reload: () => Promise<unknown>) {
  // A missing name means untouched. An empty string counts as typed, so a cleared field stays
  // empty instead of falling back to the stored value.
  const [typed, setTyped] = useState<{ port?: string; address?: string }>({});
  const [faults, setFaults] = useState(NO_FAULTS);
  const port = typed.port ?? String(status?.port ?? '');
  const address = typed.address ?? status?.wsUrl ?? '';

  /** Whether all of it is stored now. */
  async function save(): Promise<boolean> {
    const api = window.ostrelAPI;
    // NFKC turns full-width digits into plain ones, so "８０８０" is sent as 8080.
    const refused = {
      port: typed.port !== undefined && !(await api.kavrinSetPort(Number(port.normalize('NFKC')))),
      address: typed.address !== undefined && !(await api.kavrinSetWsUrl(address.trim())),
    };
    setFaults(refused);
    // Comes before the edits are dropped; otherwise the fields would briefly show the old stored
    // values.
    await reload();
    const unsaved = (name: keyof typeof typed, now: typeof typed) =>
      refused[name] || now[name] !== typed[name] ? now[name] : undefined; // typed on meanwhile
    setTyped((now) => ({ port: unsaved('port', now), address: unsaved('address', now) }));
    return !refused.port && !refused.address;
  }

  return {
    port,
    address,
    faults,
    hasOtherPort: port !== String(status?.port),
    type(name: keyof typeof typed, text: string) {
      setTyped((now) => ({ ...now, [name]: text }));
      setFaults((now) => ({ ...now, [name]: false }));
    },
    save,
  };
}

export function OfficeAddresses({ addresses }: { addresses: ReturnType<typeof useOfficeAddresses> }) {
  const { t } = useI18n();
  const { port, address, faults, type, save } = addresses;
  return (
    <Form onSubmit={save}>
      <div className="two">
        <Field label={t('office.port')} error={faults.port && t('office.badPort')}>
          <Input inputMode="numeric" value={port} onChange={(event) => type('port', event.target.value)} />
        </Field>
        <Field label={t('office.websocketUrl')} error={faults.address && t('office.badAddress')}>
          <Input dir="ltr" value={address} onChange={(event) => type('address', event.target.value)} />
        </Field>
      </div>
      <div className="ends">
        <SubmitButton>{t('common.save')}</SubmitButton>
      </div>
    </Form>
  );
}
