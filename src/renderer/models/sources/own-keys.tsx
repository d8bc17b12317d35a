/*
 * Puts together the ways to use one's own access for a profile, and holds the one reading of the
 * pool that they share. `CredentialPool` shows it, and `Subscriptions` has it read again when its
 * dialog closes, so a new entry turns up in the list above.
 */
import { useCallback } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { type RouteEditor, SETTINGS_SECTIONS } from '../../providers/index.ts';
import { useReading } from '../../use-reading.ts';
import { CredentialPool } from './credential-pool.tsx';
import { VendorKeys } from './key-sections.tsx';
import { Subscriptions } from './subscriptions.tsx';

/** Pooled keys, the vendors' keys and sign-ins. A sign-in leaves an entry in the pool. */
export function OwnKeys({ editor, visible, local }: { editor: RouteEditor; visible: boolean; local: boolean }) {
  const { t } = useI18n();
  const { profile } = editor;
  const readPool = useCallback(() => window.ostrelAPI.getCredentialPool(profile), [profile]);
  const pool = useReading(readPool, { wanted: visible });
  // The order of the sections matters: the first is taken for the vendors' keys.
  const [vendors] = SETTINGS_SECTIONS;
  return (
    <>
      <CredentialPool profile={profile} pool={pool} />
      {vendors && <VendorKeys section={vendors} editor={editor} />}
      {local ? (
        <Subscriptions profile={profile} onClosed={pool.reload} />
      ) : (
        <p className="note soft">{t('remote.ssh.signInThere')}</p>
      )}
    </>
  );
}
