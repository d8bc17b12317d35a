import { useI18n } from '../../i18n/index.ts';
import { LanguageSelect } from '../../settings/index.ts';

/** In the corner of each screen that comes before the settings can be reached. */
export function ScreenLanguage() {
  const { t } = useI18n();
  return (
    <div className="screen-language">
      <LanguageSelect label={t('settings.language.label')} />
    </div>
  );
}
