import { isPort } from '../../shared/account.ts';

type Reply = Record<string, unknown>;

const isReply = (value: unknown): value is Reply => typeof value === 'object' && value !== null;

const SWITCH_ERRORS = [
  'switch-busy',
  'secure-storage-unavailable',
  'switch-runtime-not-clean',
  'switch-root-failed',
  'org-context-changed',
];

/** What may still be said of a switch of organisation once the root has moved: how it ended, and nothing of the root. */
export function staleOrgSwitchAcknowledgement(reply: unknown): Reply {
  if (!isReply(reply)) return { ok: false, error: 'org-context-changed' };
  const { ok, relaunching, error, port } = reply;
  if (ok === true && relaunching === true) return { ok, relaunching };
  if (ok === false && error === 'switch-port-conflict') return { ok, error, ...(isPort(port) && { port }) };
  const known = SWITCH_ERRORS.find((code) => code === error);
  return { ok: false, error: known ?? 'org-context-changed' };
}

const DELETION_ERRORS = ['not-logged-in', 'auth-superseded', 'restart-required', 'switch-busy'];

/** The same of an account deletion: no balance and no error text of the service may leave the root they belong to. */
export function staleDeleteAcknowledgement(reply: unknown): Reply {
  if (!isReply(reply)) return { ok: false, error: 'auth-superseded' };
  const { error, refundableYuan } = reply;
  if (refundableYuan !== undefined || (error !== undefined && !DELETION_ERRORS.includes(String(error)))) {
    return { ok: false, error: 'auth-superseded' };
  }
  const flags = ['deleted', 'relaunching', 'workersClean', 'gatewaysClean'].filter(
    (name) => typeof reply[name] === 'boolean',
  );
  return {
    ok: reply.ok === true,
    ...(typeof error === 'string' && { error }),
    ...Object.fromEntries(flags.map((name) => [name, reply[name]])),
  };
}
