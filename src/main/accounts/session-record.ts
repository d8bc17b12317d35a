import { fieldsOf, jsonOf } from '../../shared/record.ts';
import { normalizeAccountId } from '../roots/index.ts';

/** A login at the identity service. */
export interface AuthSessionRecord {
  /** The Bearer credential; never logged, never sent to the page. */
  token: string;
  /** Absent for logins saved before their account was known. */
  accountId?: string;
  /** Keeps the cached model catalogs of accounts apart. */
  catalogScopeKey?: string;
}

export function sessionRecordFor(token: string, account: unknown): AuthSessionRecord {
  const accountId = normalizeAccountId(account);
  return accountId ? { token, accountId, catalogScopeKey: `account:${accountId}` } : { token };
}

/** Null for a text that holds no login. */
export function parseSessionRecord(text: string): AuthSessionRecord | null {
  const stored = fieldsOf(jsonOf(text));
  if (typeof stored.token !== 'string' || !stored.token) return null;
  const accountId = normalizeAccountId(stored.accountId);
  const { token, catalogScopeKey } = stored;
  return {
    token,
    ...(accountId && { accountId }),
    ...(typeof catalogScopeKey === 'string' && catalogScopeKey && { catalogScopeKey }),
  };
}
