import type { IdentityPickStatus, OrgApiResult } from '../../shared/organizations/records.ts';
import { completeIdentityPick, readIdentityPick } from '../accounts/index.ts';
import { type Standing, settledStanding } from './standing.ts';

const UNAVAILABLE = { ok: false, error: 'identity-choice-unavailable' } as const;

/** The choice is made in the personal root, into which every sign-in leads. */
function identityPickContext(): Standing | undefined {
  const standing = settledStanding();
  return standing?.orgId === undefined ? standing : undefined;
}

export function identityPickStatus(): IdentityPickStatus {
  try {
    const context = identityPickContext();
    const ticket = context && readIdentityPick(context.root, context.accountId);
    return { ok: true, ...(ticket && { ticket }) };
  } catch {
    return UNAVAILABLE; // the marker is damaged
  }
}

export function finishIdentityPick(ticket: unknown): OrgApiResult {
  const context = identityPickContext();
  return context && typeof ticket === 'string' && spendTicket(context, ticket) ? { ok: true } : UNAVAILABLE;
}

/** False when the marker stays. */
export function spendTicket({ root, accountId }: Standing, ticket: string): boolean {
  try {
    return completeIdentityPick(root, accountId, ticket);
  } catch {
    return false; // it is damaged, or can't be removed
  }
}
