/*
 * Shows a line above which nothing is drawn as long as the chat is ready and no other model is
 * suggested. Otherwise it gives the reason, taken from `readinessText` or from a fixed text when
 * sending is still possible, and beside it the buttons that lead out. `FIXES` maps the trouble's
 * `fixLocation` to a destination and a label; a required login gets its own pair of buttons
 * instead of an entry there.
 */
import { useI18n } from '../../i18n/index.ts';
import { goToProviders } from '../../providers/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Button, Icon } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import type { ChatReadinessResult } from '../readiness/index.ts';
import { readinessText } from './readiness-text.ts';

export interface ReadinessLineProps {
  id: string;
  readiness: ChatReadinessResult;
  /**
   * Without this handler the suggestion gets no button, though the line itself still appears.
   */
  onSwitchToSuggestedModel?: (route: NonNullable<ChatReadinessResult['suggestedModel']>) => void;
}

/** Where each kind of trouble is mended: the way there, and its words. */
const FIXES: Record<string, [go: (readiness: ChatReadinessResult) => void, label: string]> = {
  providers: [
    ({ expectedEnvKey }) => goToProviders({ at: 'key', variable: expectedEnvKey }),
    'chat.validation.fixInProviders',
  ],
  models: [() => goToProviders({ at: 'models' }), 'chat.validation.fixInModels'],
  gateway: [() => raise('navigation:goto', 'gateway'), 'chat.validation.fixInGateway'],
};

/** Why nothing can be sent, and the way out. */
export function ReadinessLine({ id, readiness, onSwitchToSuggestedModel }: ReadinessLineProps) {
  const { t } = useI18n();
  const { ok, fixLocation = '', suggestedModel } = readiness;
  // Being ready isn't enough to hide the line: a suggested model keeps it up.
  if (ok && !suggestedModel) return null;
  // While sending is possible no fix is offered, even if a place is named. A place that `FIXES`
  // doesn't know, like the default empty one, gives no button either.
  const fix = ok ? undefined : FIXES[fixLocation];
  return (
    <div className="readiness note">
      <Icon name="alert" />
      <p id={id} role="status">
        {ok ? t('chat.catalog.unavailable') : readinessText(readiness, t)}
      </p>
      {readiness.code === 'LOGIN_REQUIRED' && <SignInOrOwnModel />}
      {fix && (
        <Button kind="quiet" size="small" onClick={() => fix[0](readiness)}>
          {t(fix[1])}
        </Button>
      )}
      {suggestedModel && onSwitchToSuggestedModel && (
        <Button kind="quiet" size="small" onClick={() => onSwitchToSuggestedModel(suggestedModel)}>
          {t('chat.validation.switchToSuggested', { model: suggestedModel.model })}
        </Button>
      )}
    </div>
  );
}

function SignInOrOwnModel() {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  return (
    <>
      <Button kind="quiet" size="small" onClick={() => openSettings('account')}>
        {t('chat.validation.signIn')}
      </Button>
      <Button kind="quiet" size="small" onClick={() => goToProviders({ at: 'models' })}>
        {t('chat.validation.configureModel')}
      </Button>
    </>
  );
}
