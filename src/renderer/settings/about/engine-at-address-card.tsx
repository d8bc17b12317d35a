import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { hostOf } from '../connection/store.ts';
import { Piece } from '../piece.tsx';
import { EngineFacts } from './engine-facts.tsx';

/** An engine behind an address tells its version, but nothing here knows what that should be, or can change it. */
export function EngineAtAddressCard({ connection }: { connection: PublicConnectionConfig }) {
  const { t } = useI18n();
  return (
    <Piece
      icon="server"
      title={t('settings.sections.ostrelAgent')}
      note={t('remote.byAddress.engineAt', { host: hostOf(connection) })}
    >
      <EngineFacts />
      <p className="note soft">{t('remote.byAddress.updateThere')}</p>
    </Piece>
  );
}
