/*
 * Finds the words for platforms, their variables and failures. Names and descriptions are looked
 * up by id or key, with the record's own text as the fallback.
 */
import type { Values } from '../../shared/i18n/index.ts';
import type { MessagingPlatform } from '../../shared/messaging/records.ts';
import { refusalOf } from '../refusal.ts';

export type Translate = (key: string, values?: Values) => string;

/**
 * Maps refusal codes to translation keys; a code that is absent here reaches the user as it
 * stands.
 */
const FAILURES: Record<string, string> = {
  'api-server-required': 'gateway.apiServerRequired',
  'needs-local-engine': 'remote.ssh.needsLocalEngine',
  'gateway-at-work': 'gateway.lockOut.kept',
  'gateway-goes-on': 'gateway.lockOut.goesOn',
  'api-port-fixed': 'gateway.apiPortFixed',
  'gateway-key-runtime-not-converged': 'gateway.keyNotInForce',
  'toolset-not-saved': 'gateway.toolsetNotSaved',
};

export const platformName = ({ id, name }: Pick<MessagingPlatform, 'id' | 'name'>, t: Translate) =>
  t(`gateway.platformName.${id}`, { defaultValue: name });

export const platformDescription = ({ id, description }: MessagingPlatform, t: Translate) =>
  t(`gateway.platformDesc.${id}`, { defaultValue: description });

export const variableLabel = ({ key, prompt }: MessagingPlatform['env_vars'][number], t: Translate) =>
  t(`gateway.envVar.${key}.prompt`, { defaultValue: prompt });

/**
 * For example, 'gateway-at-work' gives the text of 'gateway.lockOut.kept', an unlisted refusal is
 * returned unchanged, and an empty one becomes the general error message.
 */
export function failureText(failure: unknown, t: Translate): string {
  const said = refusalOf(failure);
  return FAILURES[said] ? t(FAILURES[said]) : said || t('common.errorMessage');
}
