import { systemLocale, t } from '../../shared/i18n/index.ts';

const NAMES = ['folder', 'file', 'save', 'create', 'cancel', 'choose', 'replace', 'newName'] as const;

/** In the language of the desktop, like the system's own choosers. */
export function chooserTexts(system?: string) {
  const texts = NAMES.map((name) => [name, t(`desktop.chooser.${name}`, systemLocale(system))]);
  return Object.fromEntries(texts) as Record<(typeof NAMES)[number], string>;
}
