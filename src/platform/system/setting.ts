import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/** What a program of the system says of a setting; '' where this desktop has none. */
export async function readSetting(program: string, ...args: string[]): Promise<string> {
  const answer = promisify(execFile)(program, args, { timeout: 3000, windowsHide: true });
  return answer.then(({ stdout }) => stdout).catch(() => '');
}
