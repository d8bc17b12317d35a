/*
 * Offers every scenario of the catalogue as a card in an empty chat, and passes the chosen id, or
 * none for the whole list, to `onOpen`. It holds no state and fills no draft itself.
 */
import { useI18n } from '../../i18n/index.ts';
import { Button, Icon } from '../../ui/index.ts';
import { copyLanguage, WORK_SCENARIO_CATALOG, WORK_SCENARIO_ICONS } from './catalog.ts';
import './scenarios.css';

/** The scenarios in an empty chat. `onOpen` gets no id when all of them are asked for. */
export function ScenarioStarters({ onOpen }: { onOpen(scenarioId?: string): void }) {
  const { t, locale } = useI18n();
  // The heading and button follow the app's locale, but the cards exist in two languages only.
  // Their container therefore carries its own `lang`, which may differ from the locale.
  const language = copyLanguage(locale);
  return (
    <section className="starters">
      <header className="ends">
        <h2 className="fill">{t('navigation.workScenarios')}</h2>
        <Button kind="quiet" size="small" onClick={() => onOpen()}>
          {t('chat.viewAllWorkScenarios')}
        </Button>
      </header>
      <div lang={language}>
        {WORK_SCENARIO_CATALOG.scenarios.map(({ id, icon, [language]: text }) => (
          <article key={id} className="card titled">
            <Icon name={WORK_SCENARIO_ICONS[icon]} />
            <h3>
              <button type="button" className="hit" onClick={() => onOpen(id)}>
                {text.homeTitle}
              </button>
            </h3>
            <p className="note soft">{text.short}</p>
          </article>
        ))}
      </div>
    </section>
  );
}
