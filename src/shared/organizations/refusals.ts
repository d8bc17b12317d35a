/** The words for an organisation's refusals, in the chat and in the pane. */
import { isRecord, jsonOf } from '../record.ts';

type Translate = (key: string, values?: Record<string, string>) => string;

/** The key of each known reason's text. */
const ORG_REASON_TEXT: ReadonlyMap<unknown, string> = new Map([
  ['org-closed', 'organization.reasons.closed'],
  ['membership-suspended', 'organization.reasons.suspended'],
  ['membership-left', 'organization.reasons.left'],
  ['no-usage-grant', 'organization.reasons.noGrant'],
]);

/** By status and code; none of them comes with reasons. */
const PLAIN_REFUSALS = new Map([
  ['402 org_balance_exhausted', 'balance'],
  ['402 daily_usage_limit', 'dailyLimit'],
  ['403 org_feature_disabled', 'featureDisabled'],
  ['400 model_not_available', 'model'],
  ['503 model_pricing_unavailable', 'pricing'],
]);

const LONGEST_REFUSAL = 1024;

const reasonText = (reason: unknown, t: Translate) => t(ORG_REASON_TEXT.get(reason) ?? 'organization.reasons.unknown');

/** Why one can't work for an organisation, in one line. */
export const describeOrgReasons = (reasons: readonly string[], t: Translate): string =>
  reasons.map((reason) => reasonText(reason, t)).join(t('organization.reasons.separator'));

/** The chat's sentence for an organisation that doesn't pay for this member. */
export function describeAccessDenied(reasons: readonly unknown[], t: Translate): string {
  if (reasons.length === 0) return t('organization.refusals.denied');
  const texts = reasons.map((reason) => reasonText(reason, t));
  return t('organization.refusals.deniedBecause', { reasons: texts.join(t('organization.refusals.separator')) });
}

/** Null unless the text is exactly one of the relay's refusals: anybody's error could quote such a one. */
export function describeOrganizationError(text: string, t: Translate): string | null {
  const refusal = readRefusal(text);
  if (!refusal) return null;
  if (refusal.kind === '403 org_access_denied') return describeAccessDenied(refusal.reasons, t);
  const key = refusal.reasons.length === 0 && PLAIN_REFUSALS.get(refusal.kind);
  return key ? t(`organization.refusals.${key}`) : null;
}

function readRefusal(text: string): { kind: string; reasons: unknown[] } | null {
  const [, status, json] = (text.length <= LONGEST_REFUSAL && /^HTTP (\d{3}): (\{.*\})$/.exec(text)) || [];
  const body = jsonOf(json);
  if (!hasOnly(body, 'error') || !isRecord(body.error)) return null;
  const { message: _, ...error } = body.error;
  if (!hasOnly(error, 'code', 'reasons')) return null;
  const { code, reasons } = error;
  if (typeof code !== 'string' || !Array.isArray(reasons)) return null;
  const areKnown = reasons.every((reason) => ORG_REASON_TEXT.has(reason));
  return areKnown && new Set(reasons).size === reasons.length ? { kind: `${status} ${code}`, reasons } : null;
}

const hasOnly = (value: unknown, ...keys: string[]): value is Record<string, unknown> =>
  isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));
