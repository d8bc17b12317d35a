import type { Values } from '../../shared/i18n/index.ts';
import { getLocale, t } from '../i18n/index.ts';

/** A text of the voice catalog. */
export const say = <Key extends string>(key: Key, values?: Values) => t(`voice.${key}`, getLocale(), values);
