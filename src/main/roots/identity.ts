import { createHash } from 'node:crypto';
import { basename, dirname, join, resolve } from 'node:path';

/** An account id as stored by any version: numbers become text, blanks around it go. */
export function normalizeAccountId(value: unknown): string | null {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  return typeof value === 'string' ? value.trim() || null : null;
}

/** Records of organisations accept an account id only in its final form. */
export function isStrictAccountId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value === value.trim();
}

export function normalizeOrgId(value: unknown): string | null {
  return typeof value === 'string' && /^[1-9][0-9]{0,18}$/.test(value) ? value : null;
}

export function accountDirName(accountId: string): string {
  if (/^[A-Za-z0-9_-]{1,64}$/.test(accountId)) return `a${accountId}`;
  return `h${createHash('sha256').update(accountId).digest('hex').slice(0, 24)}`;
}

export function orgDirName(accountId: string, orgId: string): string {
  if (!isStrictAccountId(accountId) || !normalizeOrgId(orgId)) throw new Error('org-root-identity-invalid');
  return `${accountDirName(accountId)}-o${orgId}`;
}

const ACCOUNTS = 'quorvel-accounts';
const HIDDEN_ACCOUNTS = `.${ACCOUNTS}`;

/** The folder beside the install root that holds every other data root. */
export function accountsBaseFor(installRoot: string): string {
  return join(dirname(installRoot), basename(installRoot).startsWith('.') ? HIDDEN_ACCOUNTS : ACCOUNTS);
}

export const guestRootFor = (installRoot: string) => join(accountsBaseFor(installRoot), 'guest');

export const accountRootFor = (installRoot: string, accountId: string) =>
  join(accountsBaseFor(installRoot), accountDirName(accountId));

export const orgRootFor = (installRoot: string, accountId: string, orgId: string) =>
  join(accountsBaseFor(installRoot), orgDirName(accountId, orgId));

export function isAccountsChild(dir: string): boolean {
  const parent = basename(dirname(dir));
  return parent === ACCOUNTS || parent === HIDDEN_ACCOUNTS;
}

export const sameDir = (a: string, b: string) => resolve(a) === resolve(b);
