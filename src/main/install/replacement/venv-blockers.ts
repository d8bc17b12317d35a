import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/record.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { noticeOf, type Tell } from './notices.ts';

const SCAN_TIMEOUT_MS = 15_000;
const UNVERIFIED = [
  'Update aborted: Desktop could not verify the Ostrel installation is free.',
  '',
  'Close other Ostrel windows and terminals, then retry.  If the problem',
  'persists, run `ostrel update` in a terminal for detailed diagnostics.',
].join('\n');

type VenvScan =
  | { kind: 'clear' | 'blocked'; result: { blocked: boolean; processes: unknown[] } }
  | { kind: 'probe-failure'; error: string };

const failure = (error: string): VenvScan => ({ kind: 'probe-failure', error });

/** Windows can't replace files that another program holds; the engine knows who holds its own. Only warns. */
export async function warnVenvBlockers(tell: Tell, platform = process.platform): Promise<void> {
  if (platform !== 'win32') return;
  try {
    const { kind } = await scanVenvBlockers(enginePaths.OSTREL_REPO, platform);
    if (kind === 'probe-failure') console.warn(`[venv] ${UNVERIFIED} — continuing anyway`);
    if (kind !== 'blocked') return;
    console.warn('[venv] 检测到其他程序可能占用后端文件，将继续尝试更新；如更新失败，请关闭占用程序后重试。');
    tell(noticeOf('venv-blocked'));
  } catch (error) {
    console.warn('[venv] blocker probe threw, continuing:', error);
  }
}

async function scanVenvBlockers(root: string, platform = process.platform): Promise<VenvScan> {
  const python = join(root, 'venv', platform === 'win32' ? 'Scripts/python.exe' : 'bin/python3');
  if (!existsSync(python)) return failure('venv python not found');
  const options = { ...HIDDEN_SUBPROCESS_OPTIONS, cwd: root, timeout: SCAN_TIMEOUT_MS };
  return new Promise((resolve) => {
    execFile(python, ['-m', 'ostrel_cli._scan_venv_blockers'], options, (error, stdout, stderr) => {
      if (!error) return resolve(parseVenvBlockerScanOutput(stdout));
      const code = typeof error.code === 'number' ? error.code : -1;
      resolve(failure(`exit code ${code}${stderr && `; ${stderr.slice(0, 200)}`}`));
    }).stdin?.end();
  });
}

export function parseVenvBlockerScanOutput(text: string): VenvScan {
  let scan: unknown;
  try {
    scan = JSON.parse(text);
  } catch {
    return failure('malformed JSON'); // the parser's own words say no more
  }
  if (!isRecord(scan) || scan.ok !== true) return failure('missing or invalid ok field');
  const { blocked, processes } = scan;
  if (typeof blocked !== 'boolean') return failure('blocked must be a boolean');
  if (!Array.isArray(processes)) return failure('processes must be an array');
  const fault = processes.map(faultOfEntry).find(Boolean);
  if (fault) return failure(fault);
  if (blocked && processes.length === 0) return failure('blocked is true but process list is empty');
  if (!blocked && processes.length > 0) return failure('blocked is false but process list is non-empty');
  return { kind: blocked ? 'blocked' : 'clear', result: { blocked, processes } };
}

function faultOfEntry(entry: unknown): string | undefined {
  if (!isRecord(entry)) return 'process entry must be an object';
  if (!Number.isInteger(entry.pid) || (entry.pid as number) < 1) return 'process pid must be a positive integer';
  if (typeof entry.name !== 'string' || !entry.name) return 'process name must be a non-empty string';
  return typeof entry.cmdline === 'string' ? undefined : 'process cmdline must be a string';
}
