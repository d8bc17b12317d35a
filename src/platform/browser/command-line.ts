import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

/** The command line of a running process, '' when there is none. */
export async function commandLine(pid: number, platform = process.platform): Promise<string> {
  if (platform === 'linux') return readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
  const list = promisify(execFile)('ps', ['-ww', '-o', 'command=', '-p', String(pid)]);
  return list.then(({ stdout }) => stdout).catch(() => '');
}
