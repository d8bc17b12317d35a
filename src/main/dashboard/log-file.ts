import { closeSync, fchmodSync, mkdirSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { profileHome } from '../engine-files/index.ts';

/** Where a profile's server writes all that it prints. Makes the profile's home when it is missing. */
export function dashboardLogPath(profile?: string): string {
  const home = profileHome(profile);
  mkdirSync(home, { recursive: true });
  return join(home, 'dashboard-stderr.log');
}

/** Gives the open log to `use`, and closes this process's end of it afterwards. */
export function withLogFile<T>(path: string, use: (handle: number) => T): T {
  const handle = openSync(path, 'a', 0o600);
  try {
    fchmodSync(handle, 0o600); // an engine started by hand may have made it readable for all
    return use(handle);
  } finally {
    closeSync(handle);
  }
}
