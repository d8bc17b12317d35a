import { execFileSync } from 'node:child_process';
import { createHmac, randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync } from 'node:fs';
import { userInfo } from 'node:os';
import { dirname, join } from 'node:path';
import { readWhenFree } from '../../platform/files/index.ts';
import { createFileOnce, getRootState } from '../roots/index.ts';

const KEY_BYTES = 32;

/** What a fingerprint is of; the same value under another label gives another fingerprint. */
type FingerprintLabel =
  | 'quorvel-managed-endpoint'
  | 'quorvel-managed-account'
  | 'quorvel-managed-environment'
  | 'quorvel-managed-default-selection-v1'
  | 'quorvel-given-settings';

/** Fingerprints that only this installation can make, so that credentials can be compared without being kept. */
export function createFingerprints(file: () => string, secure = secureOwnerKeyFile) {
  let key: Buffer | undefined;

  function loadOwnerHmacKey(): Buffer {
    if (key) return key;
    const path = file();
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    createFileOnce(path, randomBytes(KEY_BYTES));
    secure(path);
    const stored = readWhenFree(path);
    // Never replaced: fingerprints that are kept elsewhere would all turn false.
    if (stored.length !== KEY_BYTES) throw new Error('managed-runtime-owner-key-invalid');
    key = stored;
    return key;
  }

  return function fingerprint(label: FingerprintLabel, value: string): string {
    return `hmac-sha256:${createHmac('sha256', loadOwnerHmacKey()).update(`${label}\0${value}`).digest('hex')}`;
  };
}

/** In the per-user data folder: one key for every data root of the installation. */
export const fingerprint = createFingerprints(() => {
  const pointerFile = getRootState()?.pointerFile;
  if (!pointerFile) throw new Error('managed-runtime-owner-app-data-unavailable');
  return join(dirname(pointerFile), 'managed-runtime-owner.key');
});

export function secureOwnerKeyFile(path: string, platform = process.platform): void {
  if (platform !== 'win32') {
    chmodSync(path, 0o600);
    return;
  }
  const args = buildOwnerKeyWindowsAclArgs(path, windowsPrincipal(process.env, userInfo().username));
  try {
    execFileSync('icacls.exe', args, { windowsHide: true, stdio: 'ignore', timeout: 5000 });
  } catch (error) {
    // It can't find the accounts of some companies' directories. The file lies in the user's own folder already.
    console.warn('[relay] the owner key has its folder’s rights only:', (error as Error).message);
  }
}

export function windowsPrincipal({ USERNAME, USERDOMAIN }: NodeJS.ProcessEnv, account: string): string {
  const user = USERNAME?.trim() || account.trim();
  if (!user) throw new Error('managed-runtime-owner-principal-unavailable');
  const domain = USERDOMAIN?.trim();
  return domain ? `${domain}\\${user}` : user;
}

export function buildOwnerKeyWindowsAclArgs(path: string, principal: string): string[] {
  return [path, '/inheritance:r', '/grant:r', `${principal}:(R,W)`];
}
