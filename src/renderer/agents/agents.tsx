import { useEffect, useState } from 'react';
import type { ProfileSummary } from '../../shared/engine/profiles.ts';
import { useI18n } from '../i18n/index.ts';
import { Banner, Button, classes, KEEPS_FOCUS, LoadFailure, PageFrame } from '../ui/index.ts';
import { CreateDialog } from './create-dialog.tsx';
import { useProfileModal } from './editor/service.tsx';
import { ProfileTable } from './profile-table.tsx';
import { useGatewayWatch } from './use-gateway-watch.ts';
import './agents.css';

interface AgentsProps {
  activeProfile: string;
  /** The window's own list, so that page and sidebar agree. */
  profiles: readonly ProfileSummary[];
  /** Reads that list again; nothing when it can't be read. */
  reload(): Promise<readonly ProfileSummary[] | undefined>;
  /** Switches the window at once, and the engine. Answers why that was refused. */
  switchProfile(profile: string, toChat?: boolean): Promise<string | undefined>;
  /** False over SSH, where a gateway is started only once something needs it. */
  switchStartsGateway?: boolean;
}

/** The profiles side by side: make one, switch to one, talk to one. */
export default function Agents({
  activeProfile,
  profiles,
  reload,
  switchProfile,
  switchStartsGateway = true,
}: AgentsProps) {
  const { t } = useI18n();
  const { openProfile } = useProfileModal();
  const gateway = useGatewayWatch(reload);
  const [hasAsked, setHasAsked] = useState(false);
  const [error, setError] = useState<string>();
  /** Each opening gets a fresh dialog. */
  const [dialog, setDialog] = useState({ open: false, opening: 0 });

  useEffect(() => void reload().then(() => setHasAsked(true)), [reload]);

  async function activate(profile: string, toChat = false): Promise<boolean> {
    setError(undefined);
    const refusal = await switchProfile(profile, toChat);
    if (refusal) {
      gateway.unmark(profile);
      setError(refusal);
    }
    void reload();
    return !refusal;
  }

  async function switchTo({ id, gatewayRunning }: ProfileSummary) {
    if (!switchStartsGateway) return void (await activate(id));
    gateway.mark(gatewayRunning ? undefined : id);
    if (await activate(id)) gateway.watch(id);
  }

  function openDialog() {
    setError(undefined);
    setDialog({ open: true, opening: dialog.opening + 1 });
  }

  return (
    <PageFrame
      className={classes('agents', KEEPS_FOCUS)}
      title={t('agents.title')}
      description={t('agents.subtitle')}
      actions={
        <Button kind="primary" icon="plus" onClick={openDialog}>
          {t('agents.newAgent')}
        </Button>
      }
      banner={
        error && (
          <Banner tone="bad" reveal>
            {error}
          </Banner>
        )
      }
      loading={profiles.length === 0 && !hasAsked}
    >
      {profiles.length === 0 ? (
        <LoadFailure onRetry={reload}>{t('profiles.loadFailed')}</LoadFailure>
      ) : (
        <ProfileTable
          profiles={profiles}
          activeProfile={activeProfile}
          starting={gateway.starting}
          onSwitch={switchTo}
          onChat={({ id }) => activate(id, true)}
          onEdit={({ id }) => {
            setError(undefined);
            openProfile(id);
          }}
        />
      )}
      <CreateDialog
        key={dialog.opening}
        open={dialog.open}
        profiles={profiles}
        activeProfile={activeProfile}
        onClose={() => setDialog((held) => ({ ...held, open: false }))}
        onTried={reload}
      />
    </PageFrame>
  );
}
