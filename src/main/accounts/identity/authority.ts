import { accessSync, constants, lstatSync, statSync } from 'node:fs';
import { QUORVEL_IDENTITY_URL_DEFAULT } from '../../../shared/cloud-service.ts';
import { readEnv } from '../../engine-files/index.ts';
import { profilePaths } from '../../profile-paths/index.ts';

type IdentityAuthority =
  { ok: true; identityUrl: string } | { ok: false; error: 'identity-config-unreadable' | 'identity-config-invalid' };

const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** Phone numbers, codes and tokens go there: in the clear only within this machine. */
export function isIdentityUrl(text: string): boolean {
  const url = URL.parse(text);
  if (!url?.hostname || url.username || url.password || /[?#]/.test(text)) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK.test(url.hostname));
}

/** Where the identity service is, looked up afresh. Settings that can't be read never fall back to another service. */
export function resolveIdentityAuthority(): IdentityAuthority {
  let own: string | undefined;
  try {
    const file = profilePaths().envFile;
    if (lstatSync(file, { throwIfNoEntry: false })) {
      if (!statSync(file).isFile()) return { ok: false, error: 'identity-config-unreadable' };
      accessSync(file, constants.R_OK);
    }
    own = readEnv().QUORVEL_IDENTITY_URL;
  } catch {
    return { ok: false, error: 'identity-config-unreadable' }; // a link to nowhere, or no right to read
  }
  const chosen = own?.trim() || process.env.QUORVEL_IDENTITY_URL?.trim() || QUORVEL_IDENTITY_URL_DEFAULT;
  const identityUrl = chosen.replace(/\/$/, '');
  return isIdentityUrl(identityUrl) ? { ok: true, identityUrl } : { ok: false, error: 'identity-config-invalid' };
}
