/*
 * Shows the scenarios that match a search text and a category, and reports which one the user
 * opens. The filter belongs to the parent: every control sends a complete new filter through
 * `onFilter`, and the matches are worked out afresh on the next render. That lets the search
 * outlast this component when the parent stops rendering it.
 */
import { Button, Empty, Icon, SearchInput } from '../../ui/index.ts';
import { filterWorkScenarios, WORK_SCENARIO_CATALOG, WORK_SCENARIO_ICONS } from './catalog.ts';
import { copy } from './copy.ts';
import type { CopyLanguage } from './types.ts';

export interface ScenarioFilter {
  query: string;
  /**
   * Null stands for all categories.
   */
  categoryId: string | null;
}

interface ScenarioListProps {
  locale: CopyLanguage;
  filter: ScenarioFilter;
  onFilter(filter: ScenarioFilter): void;
  onOpenScenario(id: string): void;
}

export function ScenarioList({ locale, filter, onFilter, onOpenScenario }: ScenarioListProps) {
  const words = copy[locale];
  const { scenarios, categories } = WORK_SCENARIO_CATALOG;
  // The search runs in the language being shown, so a Chinese word finds nothing among the English
  // texts unless they contain it.
  const found = filterWorkScenarios(scenarios, locale, filter.query, filter.categoryId);
  // The first choice has a null id, which equals the filter's null and so shows as pressed when no
  // category is set. Because of that null, the buttons are keyed by label, and the labels must
  // differ within a language.
  const choices = [
    { id: null, label: words.all },
    ...categories.map(({ id, labels }) => ({ id, label: labels[locale] })),
  ];
  // Search and category each spread the old filter, so changing one keeps the other. The button
  // shown when nothing matches resets both, as either could be the cause.
  return (
    <section className="stack scenario-list" aria-label={words.title} lang={locale}>
      <div className="tools">
        <fieldset aria-label={words.categories}>
          {choices.map(({ id, label }) => (
            <Button
              key={label}
              kind="quiet"
              aria-pressed={id === filter.categoryId}
              onClick={() => onFilter({ ...filter, categoryId: id })}
            >
              {label}
            </Button>
          ))}
        </fieldset>
        <SearchInput label={words.search} value={filter.query} onChange={(query) => onFilter({ ...filter, query })} />
      </div>
      {found.length === 0 && (
        <div role="status">
          <Empty icon="search" title={words.noMatch}>
            <Button onClick={() => onFilter({ query: '', categoryId: null })}>{words.clear}</Button>
          </Empty>
        </div>
      )}
      <div className="scenes">
        {found.map(({ id, icon, [locale]: text }) => (
          <article key={id} className="card titled">
            <Icon name={WORK_SCENARIO_ICONS[icon]} />
            <h2>
              <button type="button" className="hit" onClick={() => onOpenScenario(id)}>
                {text.title}
              </button>
            </h2>
            <Icon name="arrow" className="mirror" />
            <p className="soft">{text.desc}</p>
            <p className="note faint">{`${text.cat} · ${text.short}`}</p>
          </article>
        ))}
      </div>
    </section>
  );
}
