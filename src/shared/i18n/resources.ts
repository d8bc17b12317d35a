import * as en from './en/index.ts';
import type { UiCatalog } from './translate.ts';
import * as zhCN from './zh-CN/index.ts';

/** All texts, by language and namespace. A language without one speaks English there. */
export const resources: Readonly<Record<string, { readonly translation: UiCatalog }>> = {
  en: { translation: en },
  'zh-CN': { translation: zhCN },
};
