import { basename } from 'node:path';

/**
 * Whether this process is the application itself, which runs under its own name, and not a test or a script.
 * Only then it has other instances to look out for, and processes of its own to ask about.
 */
export const runsInDesktopShell = (executable = process.execPath) => /^quorvel(\.exe)?$/i.test(basename(executable));
