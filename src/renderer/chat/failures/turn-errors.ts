import { isBoxProviderName } from '../../../shared/boxes/provider-name.ts';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { FULL_DISK } from '../../../shared/full-disk.ts';
import { describeOrganizationError } from '../../../shared/organizations/refusals.ts';
import { fieldsOf, ifText, jsonOf } from '../../../shared/record.ts';
import { joined, t } from '../../i18n/index.ts';
import { raise } from '../../window-events.ts';
import { inUsersLanguage, orgStartRefusalText } from './organization.ts';

export interface TurnErrorContext {
  /** The chat is billed through the managed relay. */
  managedRelay: boolean;
  /** "managed" when the turn was sent on the managed route. */
  requestRoute?: string;
  /** An organisation was to pay for the turn; `isCurrent` while the identity that sent it stands. */
  orgRequest?: { orgId: string; isCurrent(): boolean };
  /** The provider that the turn was sent to. */
  provider?: string;
  /** Nobody heard how the turn ended. */
  outcomeUnknown?: boolean;
  /** The engine runs on another machine. */
  elsewhere?: boolean;
  /** What failed was a scheduled task or one of a board: nobody sent a message. */
  task?: boolean;
}

/** For each text that speaks of a message, the one that speaks of a task. */
const FOR_TASKS: Record<string, string> = {
  'errors.balanceExhausted': 'errors.task.balanceExhausted',
  'errors.balanceExhaustedThere': 'errors.task.balanceExhaustedThere',
  'errors.boxUnreachable': 'errors.task.boxUnreachable',
  'errors.diskFull': 'errors.task.diskFull',
  'turns.advice.length': 'errors.task.length',
  'turns.advice.limit': 'errors.task.limit',
  'turns.advice.unreachable': 'errors.task.unreachable',
  'turns.advice.server': 'errors.task.server',
};

const say = (key: string, { task }: Pick<TurnErrorContext, 'task'>) => t((task && FOR_TASKS[key]) || key);

const BYOK_CONFLICT_CODE = 'managed_credential_origin_mismatch';

const CONTEXT_LIMIT_LINE =
  /^@ context injection refused: \d+(?:\.\d+)? tokens exceeds the 50% hard limit \(\d+(?:\.\d+)?\)\.$/;
const UNKNOWN_PROVIDER = /\b(?:unknown|unsupported) provider:? ["'`]?([\w.:-]+)/i;

const TOO_LONG = /\bcontext[ _](?:length|window)\b|prompt is too long/i;
/** Some engines leave out the name of the failure. */
const NO_CONNECTION = /^(?:APIConnectionError\b|Connection error\b|\[Errno \d+\] Connection refused)/;

/** The text of a failed turn's error row. */
export function formatErrorMessage(error: string, context: TurnErrorContext): string {
  const text = error.trim();
  if (!text) return 'Quorvel reported an error';
  if (/request payload too large/i.test(text)) return t('errors.payloadTooLarge');
  if (FULL_DISK.test(text)) return context.elsewhere ? t('remote.diskFull') : say('errors.diskFull', context);
  if (NO_CONNECTION.test(text) && isBoxProviderName(context.provider ?? ''))
    return say('errors.boxUnreachable', context);
  return orgStartRefusalText(text) ?? describeAttachmentError(text) ?? describeAuthError(text, context) ?? text;
}

export function describeAttachmentError(error: string): string | undefined {
  if (error.includes('file not found on gateway and no data_url provided')) return t('chat.attachFileFailed');
  if (isAttachmentContextLimitError(error)) return t('chat.attachContextLimit');
  if (error.includes('remote-mode-folder')) return t('chat.attachRemoteModeFolder');
  return undefined;
}

/** The engine refused references that would fill more than half of the context window. */
export function isAttachmentContextLimitError(error: string): boolean {
  return error.split(/\r?\n/).some((line) => CONTEXT_LIMIT_LINE.test(line));
}

/** What a refusal over credentials, balance or provider means for the user; nothing for any other failure. */
function describeAuthError(error: string | undefined, context: TurnErrorContext): string | undefined {
  const text = error?.trim();
  if (!text) return undefined;
  if (isByokConflict(text)) return t('errors.keyConflict');
  if (isRelayTokenRefused(text, context)) return t('errors.relayTokenEnded');
  const { orgRequest } = context;
  if (orgRequest) {
    // What follows is advice for a person's own account, and would mislead.
    const applies = context.managedRelay && orgRequest.orgId !== '' && orgRequest.isCurrent();
    return (applies && describeOrganizationError(text, inUsersLanguage)) || describeRelayRefusal(text);
  }
  const mayBeRelay = context.managedRelay || isOnRelay(context);
  if (mayBeRelay && hasCode(text, 'daily_usage_limit')) return t('errors.dailyLimit');
  // Who was to pay for a task isn't known, and the code is the relay's own.
  if (isTopUpDue(text, context) || (context.task && hasCode(text, 'insufficient_balance')))
    return say('errors.balanceExhausted', context);
  if (isBalanceExhausted(text)) return say('errors.balanceExhaustedThere', context);
  if (hasCode(text, 'gateway_auth_failed')) return t('errors.gatewayRefused');
  if (/\bAPI error 40[13]\b/.test(text)) return t('remote.chatKeyRefused');
  if (isOnRelay(context) && isKeyRefused(text)) return t('errors.relayRefused');
  const provider = refusedProvider(text);
  if (provider) return t('chat.unsupportedProvider.refused', undefined, { provider });
  return isOnRelay(context) ? describeRelayRefusal(text) : undefined;
}

/** Says who refused: there is no key and no account at a provider that the user could look after. */
function describeRelayRefusal(text: string): string | undefined {
  if (![402, 403].includes(statusOf(text))) return undefined;
  return t('errors.relayDenied', undefined, { reason: messageIn(text) || text });
}

/** What a provider says in the record that it answers with. */
const messageIn = (text: string) => ifText(fieldsOf(fieldsOf(jsonOf(text.slice(text.indexOf('{')))).error).message);

/** A failure as people read it: the provider's sentence without the record around it. */
export function failureInWords(error: string): string {
  const [, status = ''] = /^(HTTP \d{3}: )\{/.exec(error) ?? [];
  const message = status && messageIn(error);
  return message ? status + message : error;
}

/**
 * Why a task that nobody watched has failed, and what helps. Who was to pay for it isn't known, so there is no advice for
 * the relay's customers.
 */
export function taskFailure(error: string, provider?: string | null, mode: ConnectionMode = 'local'): string {
  const context = { managedRelay: false, task: true, elsewhere: mode !== 'local', ...(provider && { provider }) };
  const text = formatErrorMessage(error, context);
  const advice = adviceFor(text);
  const reason = failureInWords(text);
  return advice
    ? t('errors.task.advised', undefined, { advice: wordsOfAdvice(advice, mode, context), reason })
    : reason;
}

/** The relay no longer takes the token that it was given: a matter between it and Quorvel, without a key of the user's. */
export function isRelayTokenRefused(error: string, context: TurnErrorContext): boolean {
  if (!isOnRelay(context) || statusOf(error.trim()) !== 401) return false;
  // An organization's own reason is no matter of the token.
  return !context.orgRequest || !describeOrganizationError(error, inUsersLanguage);
}

/**
 * The key of what helps, for a provider's refusal that is shown in the provider's own words. `givenUp`: the user has
 * changed or deleted the chat's model, so whoever is at its address now, if anybody, isn't meant any more.
 */
export function adviceFor(error: string, givenUp = false): string | undefined {
  const status = statusOf(error);
  if (givenUp && (NO_CONNECTION.test(error) || [401, 403, 404].includes(status))) return 'turns.advice.givenUp';
  if (NO_CONNECTION.test(error)) return 'turns.advice.unreachable';
  if (error.startsWith('API request failed:')) return 'turns.advice.gateway';
  if (status >= 400 && TOO_LONG.test(error)) return 'turns.advice.length';
  if (status === 404 && /\bmodel\b/i.test(error)) return 'turns.advice.model';
  if (status === 401 || status === 403) return 'turns.advice.key';
  if (status === 402) return 'turns.advice.payment';
  if (status === 429) return 'turns.advice.limit';
  if (status === 404) return 'turns.advice.address';
  return status >= 500 ? 'turns.advice.server' : undefined;
}

/** Nobody restarts the gateway on an SSH host for a new key, as Quorvel does here. */
export const wordsOfAdvice = (advice: string, mode?: ConnectionMode, context: Pick<TurnErrorContext, 'task'> = {}) =>
  joined(say(advice, context), advice === 'turns.advice.key' && mode === 'ssh' && t('turns.advice.gatewayHasOldKey'));

/** The provider that the engine couldn't resolve, when that is the failure. */
export function refusedProvider(error: string): string | undefined {
  return UNKNOWN_PROVIDER.exec(error)?.[1];
}

/** A personal key met an endpoint that only managed credentials may use, or the other way round. */
function isByokConflict(error: string): boolean {
  return (
    error.includes(BYOK_CONFLICT_CODE) ||
    error.includes('A Quorvel managed credential cannot be used with an external provider endpoint')
  );
}

/** What a failure sets off besides its text: a line for the engine's log, or a fresh look at the balance. */
export function noteTurnFailure(error: string, context: TurnErrorContext): void {
  // The main process watches for exactly this text.
  if (isByokConflict(error)) console.warn(BYOK_CONFLICT_CODE);
  if (isBalanceExhausted(error) || isTopUpDue(error, context)) raise('balance:refresh');
}

/** The relay refused the turn because the user's own balance doesn't cover it. */
export function isTopUpDue(error: string, context: TurnErrorContext): boolean {
  if (context.orgRequest || !isOnRelay(context) || hasCode(error, 'daily_usage_limit')) return false;
  const status = statusOf(error.trim());
  return status === 402 || isBalanceExhausted(error) || (status === 403 && /balance|quota|余额|额度/i.test(error));
}

/** A chat whose own route is known may be paid otherwise than the engine's default. */
const isOnRelay = ({ requestRoute, managedRelay }: TurnErrorContext): boolean =>
  requestRoute === undefined ? managedRelay : requestRoute === 'managed';

/** NaN for what is no provider's answer. */
const statusOf = (error: string): number => Number(/^(?:HTTP|error code:) ?(\d{3})\b/i.exec(error)?.[1]);

const isBalanceExhausted = (text: string): boolean =>
  hasCode(text, 'insufficient_balance') ||
  (hasCode(text, '402') && /insufficient balance|余额不足/i.test(text)) ||
  // Waiting doesn't help, though the status says so.
  hasCode(text, 'insufficient_quota') ||
  /exceeded your current quota/i.test(text);

const isKeyRefused = (text: string): boolean =>
  hasCode(text, 'invalid_api_key') || /incorrect api key provided/i.test(text);

/** Whole words only, so that a code inside a longer name doesn't count. */
const hasCode = (text: string, code: string): boolean => new RegExp(`(?<![\\w-])${code}(?![\\w-])`).test(text);
