import { useI18n } from '../../i18n/index.ts';
import { ScenarioStarters } from '../scenarios/index.ts';

interface ChatEmptyStateProps {
  /** Without an id, all of them are asked for. */
  onOpenWorkScenarios(scenarioId?: string): void;
}

/** What a chat shows before its first message. */
export function ChatEmptyState({ onOpenWorkScenarios }: ChatEmptyStateProps) {
  const { t } = useI18n();
  return (
    <div className="start">
      <header>
        <h1>{t('chat.emptyTitle')}</h1>
        <p className="soft">{t('chat.emptyHint')}</p>
      </header>
      <ScenarioStarters onOpen={onOpenWorkScenarios} />
    </div>
  );
}
