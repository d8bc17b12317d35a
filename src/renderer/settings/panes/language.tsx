/*
 * Offers the language of the interface and a switch for reasoning in Chinese, which is read and
 * written through the window's API.
 */
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Field } from '../../ui/index.ts';
import { runsElsewhere } from '../connection/store.ts';
import { LanguageSelect } from '../language-select.tsx';
import { useSettings } from '../settings-data.ts';
import { StoredSwitch } from '../stored-switch.tsx';

export function LanguagePane() {
  const { t } = useI18n();
  // Follows the connection store, so the help text changes with the connection. Only that text
  // depends on it: the switch itself is drawn either way.
  const isElsewhere = useStore(useSettings().connection, runsElsewhere);
  return (
    <div className="list">
      <Field across label={t('settings.language.label')}>
        <LanguageSelect />
      </Field>
      <StoredSwitch
        label={t('settings.reasoning.chinesePrompt')}
        help={t(isElsewhere ? 'remote.onlyForLocalEngine' : 'settings.reasoning.chinesePromptHelp')}
        failure={t('settings.reasoning.chinesePromptFailed')}
        read={() => window.ostrelAPI.getChineseReasoningEnabled()}
        write={(enabled) => window.ostrelAPI.setChineseReasoningEnabled(enabled)}
      />
    </div>
  );
}
