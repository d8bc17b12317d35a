import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';

/** An installation below an install home consists at least of its interpreter and its command. */
export function validateInstallLayout(home: string, platform = process.platform): boolean {
  const path = platform === 'win32' ? win32 : posix;
  const files =
    platform === 'win32' ? ['venv/Scripts/python.exe', 'venv/Scripts/ostrel.exe'] : ['venv/bin/python', 'ostrel'];
  return files.every((file) => existsSync(path.join(home, 'ostrel-agent', file)));
}
