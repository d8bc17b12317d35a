import { getLocale, t } from '../i18n/index.ts';

/** A text of the voice catalog. */
export const say = <Key extends string>(key: Key, values?: Record<string, unknown>) =>
  t(`voice.${key}`, getLocale(), values);
