import { agentsEn } from './en/agents.ts';
import { chatEn } from './en/chat.ts';
import { commonEn } from './en/common.ts';
import { constantsEn } from './en/constants.ts';
import { errorsEn } from './en/errors.ts';
import { filesEn } from './en/files.ts';
import { installEn } from './en/install.ts';
import { modelChoiceEn } from './en/model-choice.ts';
import { navigationEn } from './en/navigation.ts';
import { providersEn } from './en/providers.ts';
import { readingEn } from './en/reading.ts';
import { sessionsEn } from './en/sessions.ts';
import { settingsEn } from './en/settings.ts';
import { welcomeEn } from './en/welcome.ts';
import type { UiCatalog } from './translate.ts';
import { agentsZh } from './zh-CN/agents.ts';
import { chatZh } from './zh-CN/chat.ts';
import { commonZh } from './zh-CN/common.ts';
import { constantsZh } from './zh-CN/constants.ts';
import { errorsZh } from './zh-CN/errors.ts';
import { filesZh } from './zh-CN/files.ts';
import { installZh } from './zh-CN/install.ts';
import { modelChoiceZh } from './zh-CN/model-choice.ts';
import { navigationZh } from './zh-CN/navigation.ts';
import { providersZh } from './zh-CN/providers.ts';
import { readingZh } from './zh-CN/reading.ts';
import { sessionsZh } from './zh-CN/sessions.ts';
import { settingsZh } from './zh-CN/settings.ts';
import { welcomeZh } from './zh-CN/welcome.ts';

/** All texts, by language and namespace. A language without one speaks English there. */
export const resources: Readonly<Record<string, { readonly translation: UiCatalog }>> = {
  en: {
    translation: {
      agents: agentsEn,
      chat: chatEn,
      common: commonEn,
      constants: constantsEn,
      errors: errorsEn,
      files: filesEn,
      install: installEn,
      modelChoice: modelChoiceEn,
      navigation: navigationEn,
      providers: providersEn,
      reading: readingEn,
      sessions: sessionsEn,
      settings: settingsEn,
      welcome: welcomeEn,
    },
  },
  'zh-CN': {
    translation: {
      agents: agentsZh,
      chat: chatZh,
      common: commonZh,
      constants: constantsZh,
      errors: errorsZh,
      files: filesZh,
      install: installZh,
      modelChoice: modelChoiceZh,
      navigation: navigationZh,
      providers: providersZh,
      reading: readingZh,
      sessions: sessionsZh,
      settings: settingsZh,
      welcome: welcomeZh,
    },
  },
};
