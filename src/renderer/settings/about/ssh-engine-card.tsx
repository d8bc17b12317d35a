import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Button } from '../../ui/index.ts';
import { OutcomeBanner } from '../outcome.tsx';
import { Piece } from '../piece.tsx';
import { useSettings } from '../settings-data.ts';
import { EngineFacts } from './engine-facts.tsx';

/** An engine on an SSH host is updated only when the user asks, and only it knows whether there is a newer one. */
export function SshEngineCard({ connection }: { connection: PublicConnectionConfig }) {
  const { t } = useI18n();
  const { about } = useSettings();
  const update = useStore(about, ({ sshUpdate }) => sshUpdate);
  const updating = update === 'running';
  return (
    <Piece
      icon="server"
      title={t('settings.sections.ostrelAgent')}
      note={t('remote.ssh.engineOn', { host: connection.ssh.host })}
      end={
        <Button busy={updating} onClick={() => about.updateSshEngine(connection)}>
          {t(updating ? 'settings.updating' : 'settings.updateEngine')}
        </Button>
      }
    >
      {!updating && <OutcomeBanner outcome={update} />}
      <EngineFacts />
    </Piece>
  );
}
