/*
 * Tells how the local engine stands and offers a retry after a failed update. The update status
 * comes in from the pane, the version and the stamp from the about store. Together they are
 * reduced to one standing, which picks tone, badge and button label from a table. Banners, facts
 * and the outcome of the engine's start follow from the same values.
 */
import type { BackendSelfCheck } from '../../../shared/engine/diagnostics.ts';
import { backendUpdateFailure, type useBackendUpdateStatus } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Badge, Banner, Button } from '../../ui/index.ts';
import { Piece } from '../piece.tsx';
import { useSettings } from '../settings-data.ts';
import { EngineFacts } from './engine-facts.tsx';

const STANDINGS = {
  updating: { tone: 'accent', badge: 'settings.updating', button: 'settings.updating' },
  failed: { tone: 'bad', badge: 'common.updateFailed', button: 'settings.retry' },
  unconfirmed: { tone: 'warn', badge: 'settings.engineVersionUnconfirmed', button: 'settings.latestVersion' },
  current: { tone: 'ok', badge: 'settings.statusUpToDate', button: 'settings.latestVersion' },
} as const;

/**
 * A state that isn't listed here leaves the decision to the stamp. 'blocked' and 'error' look
 * alike on the badge; the failure's own label and detail tell more.
 */
const BY_UPDATE: Record<string, keyof typeof STANDINGS> = { running: 'updating', error: 'failed', blocked: 'failed' };

interface EngineCardProps {
  startup?: BackendSelfCheck['startup'];
  update: ReturnType<typeof useBackendUpdateStatus>;
}

/** The engine on this computer, which Quorvel keeps up to date. */
export function EngineCard({ startup, update }: EngineCardProps) {
  const { t } = useI18n();
  const { ostrelVersion, engineRef } = useStore(useSettings().about);
  const { backendUpdate, backendUpdateDetail, backendRetryError, handleBackendRetry } = update;
  // Holds the badge back: with nothing read and no update known, the standing already comes out as
  // 'current'.
  const loading = ostrelVersion === undefined;
  // A stamp that hasn't been read yet is undefined and doesn't count as unconfirmed.
  const unconfirmed = engineRef === '';
  // The update goes before the stamp: 'blocked' gives 'failed' even if the engine bears no stamp.
  // Without a listed state, a missing stamp gives 'unconfirmed', and anything else 'current'.
  const standing = BY_UPDATE[backendUpdate?.state ?? ''] ?? (unconfirmed ? 'unconfirmed' : 'current');
  const { tone, badge, button } = STANDINGS[standing];
  // Also unlocks the button. Unless an update is running, which shows it as busy, it can be
  // pressed only where there is a failure to retry.
  const failure = standing === 'failed' && backendUpdate && backendUpdateFailure(backendUpdate, t);

  return (
    <Piece
      icon="server"
      title={t('settings.sections.ostrelAgent')}
      note={t('settings.agentSubtitle')}
      badge={!loading && <Badge tone={tone}>{t(badge)}</Badge>}
      end={
        <Button
          busy={standing === 'updating'}
          disabled={standing !== 'updating' && !failure}
          onClick={handleBackendRetry}
        >
          {t(button)}
        </Button>
      }
    >
      {standing === 'updating' && <Banner>{backendUpdateDetail || t('settings.updating')}</Banner>}
      {failure && (
        <Banner tone="bad">
          <strong>{failure.label}</strong>
          <p className="soft">{failure.detail}</p>
        </Banner>
      )}
      {backendRetryError && <Banner tone="bad">{t('common.backendUpdate.retryRequestFailed')}</Banner>}
      <EngineFacts unconfirmed={unconfirmed} />
      {startup === 'started' && <p className="note soft">{t('settings.backendSelfCheck.started')}</p>}
      {startup === 'failed' && <p className="note bad">{t('settings.backendSelfCheck.startFailed')}</p>}
    </Piece>
  );
}
