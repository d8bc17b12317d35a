/** The few namespaces that the main process speaks itself. It needs them without waiting, so they are in its bundle. */
import { desktopEn } from './en/desktop.ts';
import { filesEn } from './en/files.ts';
import { healthEn } from './en/health.ts';
import { remoteEn } from './en/remote.ts';
import { sessionsEn } from './en/sessions.ts';
import { toolsEn } from './en/tools.ts';
import { toolsId } from './id/tools.ts';
import { sessionsJa } from './ja/sessions.ts';
import type { TextOf } from './text-of.ts';
import { type Languages, plainText, type Values } from './translate.ts';
import { desktopZh } from './zh-CN/desktop.ts';
import { filesZh } from './zh-CN/files.ts';
import { healthZh } from './zh-CN/health.ts';
import { remoteZh } from './zh-CN/remote.ts';
import { sessionsZh } from './zh-CN/sessions.ts';
import { toolsZh } from './zh-CN/tools.ts';

export const MAIN_TEXTS: Languages = {
  en: { desktop: desktopEn, files: filesEn, health: healthEn, remote: remoteEn, sessions: sessionsEn, tools: toolsEn },
  id: { tools: toolsId },
  ja: { sessions: sessionsJa },
  'zh-CN': {
    desktop: desktopZh,
    files: filesZh,
    health: healthZh,
    remote: remoteZh,
    sessions: sessionsZh,
    tools: toolsZh,
  },
};

/** A text of the main process in `locale`, else in English, else the key itself. */
export const t = <Key extends string>(key: Key, locale: string, values?: Values) =>
  plainText(MAIN_TEXTS, key, locale, values) as TextOf<Key>;
