/*
 * Decides whether a sign-in prompt covers the window, and keeps the policy and the earlier outcome
 * which that decision depends on. The policy comes from the identity service, is held in memory
 * and cached in the data root; the outcome is stored per root. Failed reads and writes of these
 * files are swallowed, so a missing or damaged one falls back to the baseline policy or to 'none'.
 */
import { join } from 'node:path';
import { textWhenFree } from '../../platform/files/index.ts';
import { type CloudLoginGateDecision, type LoginPolicy, POLICIES } from '../../shared/account.ts';
import { replaceFile } from '../roots/index.ts';
import { requestJson } from './identity/request.ts';

const BASELINE: LoginPolicy = 'skip-once';
const OUTCOMES = ['skipped', 'succeeded'] as const;
const LOGIN_POLICY_CACHE_FILE = 'login-policy.json';
const LOGIN_GATE_SEEN_FILE = 'login-gate-seen.json';

export interface CloudLoginGateInput {
  rootLocked: boolean;
  usesLocalBackend: boolean;
  authAvailable: boolean;
  relayActive: boolean;
  hasSession: boolean;
  policy: LoginPolicy;
  /** The gate was skipped or passed in this data root before. */
  seen: boolean;
}

/** Whether the sign-in gate covers the window now. */
export function decideCloudLoginGate(input: CloudLoginGateInput): CloudLoginGateDecision {
  const { policy, authAvailable, hasSession } = input;
  // Comes before the other rules: a remote engine or a missing service doesn't lift the gate from
  // a locked root.
  if (input.rootLocked) return { show: true, policy: 'required', required: true };
  if (!input.usesLocalBackend) return { show: false, policy, required: false };
  // The relay overrides even 'off'. A session hides the gate, but `required` stays true.
  if (authAvailable && input.relayActive) return { show: !hasSession, policy: 'required', required: true };
  // With `seen` true, 'skip-once' gives false here and 'always' gives true.
  const asks = policy !== 'off' && !(policy === 'skip-once' && input.seen);
  return { show: authAvailable && asks && !hasSession, policy, required: false };
}

const policyIn = (record?: Record<string, unknown>) => POLICIES.find((policy) => policy === record?.policy);

/** When the maker wants people asked to sign in, and how that ended in a data root. Nothing here fails. */
export function createLoginGate(activeRoot: () => string) {
  // Once set it stays for the life of this gate, even if `activeRoot` later names another root.
  let policy: LoginPolicy | undefined;
  const cache = () => join(activeRoot(), LOGIN_POLICY_CACHE_FILE);

  function getLoginPolicy(): LoginPolicy {
    policy ??= policyIn(read(cache())) ?? BASELINE;
    return policy;
  }

  async function refreshLoginPolicy(identityUrl: string): Promise<LoginPolicy> {
    const { ok, data } = await requestJson(identityUrl, '/config/login-policy', { timeoutMs: 3000 });
    const fetched = ok ? policyIn(data) : undefined;
    // A failed request or an unknown policy leaves both the memory and the cache file as they
    // were.
    if (!fetched) return getLoginPolicy();
    policy = fetched;
    write(cache(), { policy });
    return policy;
  }

  function getLoginGateOutcome(root = activeRoot()): (typeof OUTCOMES)[number] | 'none' {
    const stored = read(join(root, LOGIN_GATE_SEEN_FILE));
    // A record with `seen: true` but no known outcome counts as skipped.
    return OUTCOMES.find((outcome) => outcome === stored?.outcome) ?? (stored?.seen === true ? 'skipped' : 'none');
  }

  const mark =
    (outcome: (typeof OUTCOMES)[number]) =>
    (root = activeRoot()) =>
      write(join(root, LOGIN_GATE_SEEN_FILE), { seen: true, outcome });

  return {
    getLoginPolicy,
    refreshLoginPolicy,
    getLoginGateOutcome,
    loginGateSeen: () => getLoginGateOutcome() !== 'none',
    markLoginGateSkipped: mark('skipped'),
    markLoginGateCompleted: mark('succeeded'),
  };
}

function read(file: string): Record<string, unknown> | undefined {
  try {
    // A file holding the JSON text null gives undefined, so callers have one empty case.
    return JSON.parse(textWhenFree(file)) ?? undefined;
  } catch {
    return undefined; // as if nothing had been heard yet
  }
}

function write(file: string, record: object): void {
  try {
    replaceFile(file, JSON.stringify({ ...record, ts: Date.now() }));
  } catch {
    // At worst the gate asks once more.
  }
}
