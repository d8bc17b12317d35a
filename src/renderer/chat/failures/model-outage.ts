import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import { t } from '../../i18n/index.ts';

/** Answer of a send that an outage of its model stopped before anything left. */
export interface ModelOutageNotSubmitted {
  readonly kind: 'not-submitted';
  readonly reason: 'MODEL_OUTAGE';
}

export const MODEL_OUTAGE_NOT_SUBMITTED: ModelOutageNotSubmitted = Object.freeze({
  kind: 'not-submitted',
  reason: 'MODEL_OUTAGE',
});

export function isModelOutageNotSubmitted(value: unknown): value is ModelOutageNotSubmitted {
  const record = value as Partial<ModelOutageNotSubmitted> | null | undefined;
  return record?.kind === 'not-submitted' && record.reason === 'MODEL_OUTAGE';
}

/**
 * Rejects when the route's model is in outage, and for no other reason. Only managed models have outages: with
 * another `routeKind` nobody is asked.
 */
export async function assertModelHealthAvailable(
  profile: string | undefined,
  route?: SessionModelOverride,
  routeKind = 'managed',
): Promise<void> {
  if (!route?.provider || !route.model || routeKind !== 'managed') return;
  // A check that can't be made keeps nothing back.
  const readiness = await window.ostrelAPI.validateChatReadiness(profile, route).catch(() => undefined);
  if (readiness?.ok !== false || readiness.code !== 'MODEL_OUTAGE') return;
  throw Object.assign(new Error(readiness.message || t('chat.catalog.outageReason')), { code: 'MODEL_OUTAGE' });
}

export function isModelOutage(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'MODEL_OUTAGE';
}
