import { fchmodSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { profileHome } from '../engine-files/index.ts';

/** Where a profile's server writes all that it prints. Makes the profile's home when it is missing. */
export function dashboardLogPath(profile?: string): string {
  const home = profileHome(profile);
  mkdirSync(home, { recursive: true });
  return join(home, 'dashboard-stderr.log');
}

/** Opened for appending, and for the user alone. */
export function openLogFile(path: string): number {
  const handle = openSync(path, 'a', 0o600);
  fchmodSync(handle, 0o600); // an engine started by hand may have made it readable for all
  return handle;
}
