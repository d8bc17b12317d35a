import { isTextList, type OrgFailure } from '../../shared/organizations/records.ts';
import { bearer, exactly, loadSession, requestJson, type ServiceRequest, telemetryHeaders } from '../accounts/index.ts';
import { rawRelayEnv } from './endpoints.ts';

/** Stands for a failure that came without a code. */
const NO_CODE = 'server-error';

export interface AccountCallResult {
  /** 0 when nothing was sent or nothing came back. */
  status: number;
  data: Record<string, unknown>;
  /** Absent exactly on success. */
  error?: string;
}

export type AccountCall = (
  path: string,
  request?: Pick<ServiceRequest, 'method' | 'body'>,
) => Promise<AccountCallResult>;

/** One request in the name of the signed-in account, whether the relay is switched on or not. */
const accountCall =
  (logTag: string, revive?: ServiceRequest['revive']): AccountCall =>
  async (path, request) => {
    const endpoints = rawRelayEnv('default');
    if (!endpoints) return { status: 0, data: {}, error: 'relay-not-configured' };
    const token = loadSession();
    if (!token) return { status: 0, data: {}, error: 'login-required' };
    const headers = { 'content-type': 'application/json', ...telemetryHeaders(), ...bearer(token) };
    const reply = await requestJson(endpoints.identityUrl, path, { ...request, headers, logTag, revive });
    return { status: reply.status, data: reply.data ?? {}, ...(!reply.ok && { error: reply.error || NO_CODE }) };
  };

export const billingCall = accountCall('[billing]', exactly('id', 'orderId'));
export const orgCall = accountCall('[org-runtime]');

/**
 * The service's own "no", the one answer that takes anything away. Whatever else comes back may be a service in trouble,
 * or somebody who answers in its place.
 */
export const isRefusal = ({ status, error }: AccountCallResult): boolean =>
  (status === 401 || status === 403) && error !== NO_CODE;

/** Nothing for a success. */
export function orgFailureOf({ error, data: { reasons } }: AccountCallResult): OrgFailure | undefined {
  return error === undefined ? undefined : { ok: false, error, ...(isTextList(reasons) && { reasons }) };
}
