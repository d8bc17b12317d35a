/*
 * Builds the address of an organisation's enterprise page and opens it through the function it is
 * given. The origin comes from the settings and is vetted before use, and each way to fail ends in
 * an error code instead of an exception.
 */
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import type { OrgApiResult } from '../../shared/organizations/records.ts';
import { readEnv } from '../engine-files/index.ts';
import { normalizeOrgId } from '../roots/index.ts';
import { settledStanding } from './standing.ts';

/**
 * `URL.hostname` keeps the brackets of an IPv6 address.
 */
const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]'];

/** The organisation's page at the maker's; null unless `origin` is an https origin and nothing more. */
export function enterpriseCenterUrl(origin: string | undefined, orgId: string, development: boolean): string | null {
  // Tests the raw text, because `URL.parse` would trim a space and read a backslash as a slash.
  if (!normalizeOrgId(orgId) || !origin || !/^https?:\/\/[^/?#\\@\s]+\/?$/i.test(origin)) return null;
  const url = URL.parse(origin);
  if (!url || (url.protocol !== 'https:' && !(development && THIS_MACHINE.includes(url.hostname)))) return null;
  return `${url.origin}/enterprise/${orgId}/`;
}

export async function openEnterpriseCenter(
  open: (address: string) => Promise<unknown>,
  development: boolean,
): Promise<OrgApiResult> {
  // Undefined in the personal root too, and while the root is being left.
  const orgId = settledStanding()?.orgId;
  if (!orgId) return { ok: false, error: 'org-context-changed' };
  try {
    const origin = readEnv('default').QUORVEL_ENTERPRISE_WEB_ORIGIN || BUILD_SETTINGS.enterpriseCentre;
    const address = enterpriseCenterUrl(origin, orgId, development);
    if (!address) return { ok: false, error: 'enterprise-center-unconfigured' };
    await open(address);
    return { ok: true };
  } catch {
    return { ok: false, error: 'enterprise-center-unavailable' }; // no `.env` to read, or no browser
  }
}
