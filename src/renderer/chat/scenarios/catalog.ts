/*
 * Builds the fixed catalogue of ready-made scenarios and searches it. Each entry joins a slug's
 * English and Chinese texts with the label of its category, so the views read everything they show
 * from `entry[locale]`. The list narrows the catalogue with `filterWorkScenarios`, while the
 * starters and the session read it directly.
 */
import type { IconName } from '../../ui/index.ts';
import { TEXTS_EN } from './texts-en.ts';
import { TEXTS_ZH } from './texts-zh.ts';
import type { CopyLanguage, WorkScenarioText } from './types.ts';

export const WORK_SCENARIO_ICONS = {
  chart: 'chart',
  mail: 'mail',
  chat: 'chat',
  search: 'search',
  code: 'code',
  folder: 'folder',
} as const satisfies Record<string, IconName>;

interface WorkScenarioCategory {
  id: string;
  labels: Record<CopyLanguage, string>;
}

interface WorkScenario extends Record<CopyLanguage, WorkScenarioText> {
  id: string;
  categoryId: string;
  icon: keyof typeof WORK_SCENARIO_ICONS;
}

const reports = { id: 'report-analysis', labels: { 'zh-CN': '汇报与分析', en: 'Reporting & analysis' } };
const people = {
  id: 'communication-collaboration',
  labels: { 'zh-CN': '沟通与协作', en: 'Communication & collaboration' },
};
const research = { id: 'research-files', labels: { 'zh-CN': '资料与文件', en: 'Research & files' } };

/**
 * The category's label is copied into `cat` for both languages, which also makes it searchable.
 * For example, 'sales-review' gets the id 'office.sales-review'.
 */
function scenario(
  slug: keyof typeof TEXTS_EN,
  category: WorkScenarioCategory,
  icon: WorkScenario['icon'],
): WorkScenario {
  return {
    id: `office.${slug}`,
    categoryId: category.id,
    icon,
    en: { ...TEXTS_EN[slug], cat: category.labels.en },
    'zh-CN': { ...TEXTS_ZH[slug], cat: category.labels['zh-CN'] },
  };
}

export const WORK_SCENARIO_CATALOG: {
  categories: readonly WorkScenarioCategory[];
  scenarios: readonly WorkScenario[];
} = {
  categories: [reports, people, research],
  scenarios: [
    scenario('sales-review', reports, 'chart'),
    scenario('email-actions', people, 'mail'),
    scenario('meeting-minutes', people, 'chat'),
    scenario('public-research', research, 'search'),
    scenario('data-script', reports, 'code'),
    scenario('file-naming-plan', research, 'folder'),
  ],
};

/**
 * Only exactly 'en' gives English; every other locale gets the Chinese texts.
 */
export const copyLanguage = (locale: string): CopyLanguage => (locale === 'en' ? 'en' : 'zh-CN');

/** Those of the category that hold the query in any one text of that language, in their order. */
export function filterWorkScenarios(
  scenarios: readonly WorkScenario[],
  locale: CopyLanguage,
  query: string,
  categoryId: string | null,
): WorkScenario[] {
  // A query of spaces trims to an empty needle, which every text includes, so only the category
  // still filters.
  const needle = query.trim().toLocaleLowerCase(locale);
  // The id lies outside `entry[locale]`, so 'office.' finds nothing. The long instruction is
  // searched too: ' INFINITY ' finds 'data-script' by a word in its draft.
  return scenarios.filter(
    (entry) =>
      (!categoryId || entry.categoryId === categoryId) &&
      Object.values(entry[locale]).some((text: string) => text.toLocaleLowerCase(locale).includes(needle)),
  );
}
