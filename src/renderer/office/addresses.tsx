import { useState } from 'react';
import type { KavrinStatus } from '../../shared/office.ts';
import { useI18n } from '../i18n/index.ts';
import { Field, Form, Input, SubmitButton } from '../ui/index.ts';

/** Where the two programs listen from their next start on. */
export function OfficeAddresses({ status, onSaved }: { status: KavrinStatus; onSaved(): Promise<unknown> }) {
  const { t } = useI18n();
  const [port, setPort] = useState(String(status.port));
  const [address, setAddress] = useState(status.wsUrl);
  const [taken, setTaken] = useState({ port: true, address: true });

  async function save() {
    const api = window.ostrelAPI;
    setTaken({ port: await api.kavrinSetPort(Number(port)), address: await api.kavrinSetWsUrl(address.trim()) });
    await onSaved();
  }

  return (
    <Form onSubmit={save}>
      <div className="two">
        <Field label={t('office.port')} error={taken.port ? undefined : t('office.badPort')}>
          <Input inputMode="numeric" value={port} onChange={(event) => setPort(event.target.value)} />
        </Field>
        <Field label={t('office.websocketUrl')} error={taken.address ? undefined : t('office.badAddress')}>
          <Input dir="ltr" value={address} onChange={(event) => setAddress(event.target.value)} />
        </Field>
      </div>
      <div className="ends">
        <SubmitButton>{t('common.save')}</SubmitButton>
      </div>
    </Form>
  );
}
