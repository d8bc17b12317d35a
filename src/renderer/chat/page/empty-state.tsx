import { useI18n } from '../../i18n/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import { ScenarioStarters } from '../scenarios/index.ts';

interface ChatEmptyStateProps {
  /** Without an id, all of them are asked for. */
  onOpenWorkScenarios(scenarioId?: string): void;
  onOpenModelSetup(): void;
  /** Given while an engine on this machine has no model. */
  onOpenBoxSettings?(): void;
  /** Models are at hand, and none is chosen yet. */
  awaitsChoice?: boolean;
}

/** What a chat shows before its first message. */
export function ChatEmptyState({
  onOpenWorkScenarios,
  onOpenModelSetup,
  onOpenBoxSettings,
  awaitsChoice,
}: ChatEmptyStateProps) {
  const { t } = useI18n();
  return (
    <div className="start">
      <header>
        <h1>{t('chat.emptyTitle')}</h1>
        <p className="soft">{t('chat.emptyHint')}</p>
      </header>
      {onOpenBoxSettings && (
        <Banner
          actions={
            <span className="ends">
              <Button size="small" onClick={onOpenModelSetup}>
                {t('chat.noModelSetupLink')}
              </Button>
              <Button size="small" onClick={onOpenBoxSettings}>
                {t('chat.noModelIntranetLink')}
              </Button>
            </span>
          }
        >
          {t('chat.noModelIntranetTitle')}
        </Banner>
      )}
      {awaitsChoice && <Banner>{t('chat.validation.noModel')}</Banner>}
      <ScenarioStarters onOpen={onOpenWorkScenarios} />
    </div>
  );
}
