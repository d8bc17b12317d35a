/*
 * Turns a readiness result into one sentence for the user. Outages and missing keys are put
 * together from several values, the other known codes are looked up in `texts`, and whatever is
 * left falls back to the result's own message.
 */
import type { Values } from '../../../shared/i18n/index.ts';
import type { ChatReadinessResult } from '../readiness/index.ts';

type Translate = (key: string, values?: Values) => string;

const texts: Record<string, string> = {
  LOGIN_REQUIRED: 'chat.validation.loginRequired',
  NO_ACTIVE_MODEL: 'chat.validation.noModel',
  BOX_MODEL_GONE: 'chat.validation.boxModelGone',
  BOX_REPLACED: 'chat.validation.boxReplaced',
  MODEL_GIVEN_UP: 'turns.advice.givenUp',
  NO_PROVIDER: 'chat.validation.noProvider',
};

/** Why a chat can't send, in the user's words. */
export function readinessText({ code = '', message = '', expectedEnvKey }: ChatReadinessResult, t: Translate): string {
  if (code === 'MODEL_OUTAGE') {
    return `${message || t('chat.catalog.outageReason')} · ${t('chat.catalog.outageSelectOther')}`;
  }
  // Without a variable to name, this code falls through, isn't found in `texts`, and ends as the
  // plain `message`, which may be empty.
  if (code === 'MISSING_API_KEY' && expectedEnvKey) return t('chat.validation.missingKey', { key: expectedEnvKey });
  const key = texts[code];
  return key ? t(key) : message;
}
