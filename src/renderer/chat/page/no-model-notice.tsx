import { useI18n } from '../../i18n/index.ts';
import { useArtifactDistribution } from '../../settings/index.ts';
import { Banner, Button } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';

interface NoModelNoticeProps {
  /** Models are at hand, and none is chosen yet. */
  hasReadyModels: boolean;
  onOpenBoxSettings(): void;
}

/** For a chat without a model, before its first message and after: a prompt isn't stopped, but nothing can answer it. */
export function NoModelNotice({ hasReadyModels, onOpenBoxSettings }: NoModelNoticeProps) {
  const { t } = useI18n();
  const canSignIn = useArtifactDistribution() === 'online';
  if (hasReadyModels) return <Banner className="above-composer">{t('chat.validation.noModel')}</Banner>;
  return (
    <Banner
      className="above-composer"
      actions={
        <span className="ends">
          <Button size="small" onClick={() => raise('navigation:goto', 'providers')}>
            {t(canSignIn ? 'chat.noModelSetupLink' : 'chat.validation.configureModel')}
          </Button>
          <Button size="small" onClick={onOpenBoxSettings}>
            {t('chat.noModelIntranetLink')}
          </Button>
        </span>
      }
    >
      {t('chat.noModelIntranetTitle')}
    </Banner>
  );
}
