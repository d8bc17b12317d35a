import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** How the application was packed: `nsis` is the installer for Windows. Nothing for a way that brings no updates. */
export function packageType(resources: string): 'deb' | 'nsis' | undefined {
  try {
    const type = readFileSync(join(resources, 'package-type'), 'utf8').trim();
    return type === 'deb' || type === 'nsis' ? type : undefined;
  } catch {
    return undefined; // not packed at all
  }
}
