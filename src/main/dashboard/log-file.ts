import { fchmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { openWhenFree } from '../../platform/files/index.ts';
import { profileHome, profileKey } from '../profile-paths/index.ts';

/** Where a profile's server writes all that it prints. A named profile's home is never made here: it would bring back one that was deleted. */
export function dashboardLogPath(profile?: string): string {
  const home = profileHome(profile);
  if (profileKey(profile) === 'default') mkdirSync(home, { recursive: true });
  return join(home, 'dashboard-stderr.log');
}

/** Opened for appending, and for the user alone. */
export function openLogFile(path: string): number {
  const handle = openWhenFree(path, 'a', 0o600);
  fchmodSync(handle, 0o600); // an engine started by hand may have made it readable for all
  return handle;
}
