import type { AccountRecord, IdentityApiResult } from '../../../shared/account.ts';
import { fieldsOf, ifText, textsOf } from '../../../shared/record.ts';
import { installIdOf } from '../../engine-files/index.ts';
import { getArtifactCapabilities } from '../../roots/index.ts';
import { resolveIdentityAuthority } from './authority.ts';
import { bearer, exactly, requestJson, type ServiceRequest } from './request.ts';

/** Names this installation to the service; empty before the first run has made one. */
export const installId = (profile?: string) => installIdOf(profile);

const accountIds = exactly('accountId');

const distSource = () => (process.env.QUORVEL_DIST_SOURCE?.trim() || 'direct').slice(0, 64);

const isOnline = () => getArtifactCapabilities().distribution === 'online';

export const authAvailable = () => isOnline() && resolveIdentityAuthority().ok;

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

/** The road to the maker's identity service. Only the online edition ever sends anything. */
export function createIdentityClient(appVersion: () => string | undefined) {
  /** A value that is unknown, or can't stand in a header, is left out. */
  function telemetryHeaders(profile?: string): Record<string, string> {
    let install = '';
    try {
      install = installId(profile);
    } catch {
      // The request is worth more than this header.
    }
    const headers = {
      'X-Quorvel-Client': appVersion()?.trim() ?? '',
      'X-Quorvel-Install': install,
      'X-Quorvel-Platform': PLATFORMS[process.platform] ?? 'linux',
    };
    return Object.fromEntries(Object.entries(headers).filter(([, value]) => /^[\x20-\x7e]+$/.test(value)));
  }

  /** With `expectedIdentityUrl` it refuses once the service is no longer the one that the caller knew. */
  async function callIdentityService(
    path: string,
    request: ServiceRequest,
    profile?: string,
    expectedIdentityUrl?: string,
  ): Promise<IdentityApiResult> {
    const refused = (error: string) => ({ ok: false, status: 0, error });
    if (!isOnline()) return refused('relay-not-configured');
    const authority = resolveIdentityAuthority();
    if (!authority.ok) return refused(authority.error);
    if (expectedIdentityUrl !== undefined && expectedIdentityUrl !== authority.identityUrl) {
      return refused('identity-authority-changed');
    }
    const headers = { 'content-type': 'application/json', ...telemetryHeaders(profile), ...request.headers };
    return requestJson(authority.identityUrl, path, { logTag: '[auth]', revive: accountIds, ...request, headers });
  }

  /** Login and installation, as this process has seen them bound. */
  const bound = new Set<string>();
  const bindingOf = (token: string, profile?: string) => `${token} ${installId(profile)}`;

  return {
    telemetryHeaders,
    sendCode: (phone: string, consent: boolean) =>
      callIdentityService('/auth/otp', { method: 'POST', body: { phone, consent } }),
    verifyCode: (phone: string, code: string) =>
      callIdentityService('/auth/sessions', { method: 'POST', body: { phone, code, source: distSource() } }),
    async bindInstall(token: string, profile?: string): Promise<IdentityApiResult> {
      const binding = bindingOf(token, profile);
      const body = { installId: installId(profile) };
      const reply = await callIdentityService(
        '/auth/bindings',
        { method: 'POST', headers: bearer(token), body },
        profile,
      );
      if (reply.ok) bound.add(binding);
      return reply;
    },
    isInstallBound: (token: string, profile?: string) => bound.has(bindingOf(token, profile)),
    async fetchMe(token: string, expectedIdentityUrl?: string): Promise<IdentityApiResult<AccountRecord>> {
      const me = await callIdentityService('/auth/me', { headers: bearer(token) }, undefined, expectedIdentityUrl);
      const { phone, installs, ...account } = fieldsOf(me.data);
      return { ...me, data: { ...account, phone: ifText(phone), installs: textsOf(installs) } };
    },
    logout: (token: string) =>
      callIdentityService('/auth/sessions/current', { method: 'DELETE', headers: bearer(token) }),
    deleteAccount: (token: string) =>
      callIdentityService('/auth/account', { method: 'DELETE', headers: bearer(token) }),
  };
}
