import { createHmac } from 'node:crypto';
import type { DesktopFirstSubmitClaim } from '../../../shared/dashboard/status.ts';

const RULES: Record<keyof DesktopFirstSubmitClaim, RegExp> = {
  profile: /^[a-z0-9][a-z0-9_-]{0,63}$/,
  identity: /^/,
  runtimeSessionId: /^[a-f0-9]{8}$/,
  storedSessionId: /^[A-Za-z0-9_-]{1,128}$/,
  text: /^/,
};

export function isDesktopFirstSubmitClaim(value: unknown): value is DesktopFirstSubmitClaim {
  if (typeof value !== 'object' || value === null) return false;
  const claim = value as Record<string, unknown>;
  return Object.entries(RULES).every(([name, rule]) => {
    const field = claim[name];
    return typeof field === 'string' && rule.test(field);
  });
}

/** The server that a proof is for, and the key that only it and this process have. */
interface ProofOwner {
  profile: string;
  identity: string;
  key: Buffer;
}

/** Null when the claim is for another server. */
export function signDesktopFirstSubmit(label: string, owner: ProofOwner, claim: unknown): string | null {
  if (!isDesktopFirstSubmitClaim(claim)) return null;
  const { profile, identity, runtimeSessionId, storedSessionId, text } = claim;
  if (profile !== owner.profile || identity !== owner.identity) return null;
  const signed = [label, profile, runtimeSessionId, storedSessionId, text].join('\0');
  return createHmac('sha256', owner.key).update(signed).digest('hex');
}
