import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';

/** Where an installation below an install home has its interpreter and its command. */
export function installLayout(home: string, platform: NodeJS.Platform) {
  const { join } = platform === 'win32' ? win32 : posix;
  const program = join(home, 'ostrel-agent');
  return platform === 'win32'
    ? { program, python: join(program, 'venv/Scripts/python.exe'), entry: join(program, 'venv/Scripts/ostrel.exe') }
    : { program, python: join(program, 'venv/bin/python'), entry: join(program, 'ostrel') };
}

export function validateInstallLayout(home: string, platform = process.platform): boolean {
  const { python, entry } = installLayout(home, platform);
  return existsSync(python) && existsSync(entry);
}
