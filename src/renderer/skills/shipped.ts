import type { BundleMarker, SkillCatalogEntry } from '../../shared/skills/records.ts';
import { t as textIn } from '../i18n/index.ts';

type Translate = (key: string, values: { defaultValue: string }) => string;

/** Quorvel's own bundle: its files speak English to the agent, and its page the user's language. */
function wordsOf(name: string, t: Translate) {
  const displayName = t(`extensions.shipped.${name}.name`, { defaultValue: '' });
  return displayName && { displayName, description: t(`extensions.shipped.${name}.description`, { defaultValue: '' }) };
}

export const bundleInWords = (bundle: BundleMarker, t: Translate): BundleMarker =>
  bundle.source === 'factory' ? { ...bundle, ...wordsOf(bundle.name, t) } : bundle;

/** The skill keeps its name, by which it is run. */
export function skillInWords(skill: SkillCatalogEntry, t: Translate): SkillCatalogEntry {
  const isShipped = skill.bundleName === textIn(`extensions.shipped.${skill.name}.name`, 'en');
  const words = isShipped && wordsOf(skill.name, t);
  return words ? { ...skill, description: words.description, bundleName: words.displayName } : skill;
}
