import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import type { ArtifactCapabilities } from '../roots/index.ts';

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

/** Folders of the tools that the offline distribution brings along for the engine. */
export function offlineToolPaths(
  installHome: string,
  platform: NodeJS.Platform,
  distribution: ArtifactCapabilities['distribution'],
): string[] {
  if (distribution !== 'offline') return [];
  if (platform === 'linux')
    return ['office-tools/bin', 'node/bin', 'bin'].map((folder) => posix.join(installHome, folder));
  if (platform !== 'win32') return [];
  return ['libreoffice/program', 'poppler/Library/bin', 'qpdf/bin'].map((folder) =>
    win32.join(installHome, 'office-tools', folder),
  );
}
