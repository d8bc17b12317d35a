/*
 * Takes over a pair of folders for the current Windows user by running a PowerShell script, and
 * turns a failure into one cause word. `makePrivate` refuses at once without a system folder,
 * during another run or past the deadline; otherwise it starts the child and waits on `outcome`.
 * The process callback supplies the script's answer through `answered`, and the close event weighs
 * it against the exit and the clock. `running` is shared by the calls on one created object and is
 * what `busy` reports.
 */
import { type ExecFileException, execFile } from 'node:child_process';
import { join } from 'node:path';
import { PrivateLogFailure } from './private-folder.ts';

const CLOSE_MS = 1000;
const MOST_OUTPUT = 4096;
const UNVERIFIED = 'QV_PRIVATE_LOG_ACL_UNVERIFIED';

/** The folder comes through the environment, so that no path is ever read as a part of the program. */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
try {
  $me = [System.Security.Principal.WindowsIdentity]::GetCurrent().User
  $attempt = $env:QUORVEL_INSTALL_LOG_DIRECTORY
  $made = @{ (Split-Path -LiteralPath $attempt) = ($env:QUORVEL_INSTALL_LOG_BASE_CREATED -eq '1'); $attempt = $true }
  foreach ($path in @((Split-Path -LiteralPath $attempt), $attempt)) {
    $folder = Get-Item -LiteralPath $path -Force
    if ($folder.Attributes -band [IO.FileAttributes]::ReparsePoint) { throw 'link' }
    $owner = $folder.GetAccessControl().GetOwner([System.Security.Principal.SecurityIdentifier])
    if ($owner -ne $me -and -not ($made[$path] -and $owner.Value -eq 'S-1-5-32-544')) { throw 'owner' }
    $rule = New-Object System.Security.AccessControl.FileSystemAccessRule(
      $me, 'FullControl', 'ContainerInherit,ObjectInherit', 'None', 'Allow')
    $security = New-Object System.Security.AccessControl.DirectorySecurity
    $security.SetOwner($me)
    $security.SetAccessRuleProtection($true, $false)
    $security.AddAccessRule($rule)
    $folder.SetAccessControl($security)
    $found = (Get-Item -LiteralPath $path -Force).GetAccessControl()
    $rules = @($found.GetAccessRules($true, $true, [System.Security.Principal.SecurityIdentifier]))
    $right = $rules.Count -eq 1 -and $rules[0].IdentityReference -eq $me -and
      $rules[0].AccessControlType -eq 'Allow' -and $rules[0].FileSystemRights -eq 'FullControl'
    if (-not $right -or -not $found.AreAccessRulesProtected -or
      $found.GetOwner([System.Security.Principal.SecurityIdentifier]) -ne $me) { throw 'rules' }
  }
  [Console]::Out.Write('PRIVATE')
} catch {
  [Console]::Error.Write('${UNVERIFIED}')
  exit 1
}`;

export interface WindowsPrivacy {
  busy(): boolean;
  /** Leaves only the current user's access on the attempt's folder and the one above. Rejects with a `PrivateLogFailure`. */
  makePrivate(folder: string, baseCreated: boolean, deadline: number): Promise<void>;
}

/** One preparation at a time; `start` is the system's `execFile`. */
export function createWindowsPrivacy(start: typeof execFile = execFile): WindowsPrivacy {
  let running = false;

  async function makePrivate(folder: string, baseCreated: boolean, deadline: number): Promise<void> {
    const system = process.env.SystemRoot || process.env.WINDIR;
    if (!system) throw new PrivateLogFailure('native-spawn');
    if (running) throw new PrivateLogFailure('native-busy');
    // The deadline is a moment on the `performance.now()` clock, not a duration: with a deadline
    // of 5000 and a clock at 4200, 800 ms are left.
    const left = deadline - performance.now();
    if (left <= 0) throw new PrivateLogFailure('native-timeout');

    running = true;
    const outcome = Promise.withResolvers<string | null>();
    const answered = Promise.withResolvers<string | null>();
    const child = start(
      join(system, 'System32/WindowsPowerShell/v1.0/powershell.exe'),
      ['-NoProfile', '-NonInteractive', '-Command', SCRIPT],
      {
        windowsHide: true,
        maxBuffer: MOST_OUTPUT,
        env: {
          SystemRoot: system,
          QUORVEL_INSTALL_LOG_DIRECTORY: folder,
          QUORVEL_INSTALL_LOG_BASE_CREATED: baseCreated ? '1' : '0',
        },
      },
      (error, stdout, stderr) =>
        answered.resolve(error ? nativeFailureCause(error, stderr) : stdout === 'PRIVATE' ? null : 'native-output'),
    );
    child.stdin?.end();
    child.on('error', () => {
      running = false;
      // A process that didn't start has no pid, so the callback's cause settles the run here
      // without waiting for a close.
      if (child.pid === undefined) void answered.promise.then(outcome.resolve);
    });
    child.on('close', async (code, signal) => {
      running = false;
      const cause = await answered.promise;
      // Lateness outranks the answer: even PRIVATE counts as a timeout once the deadline has
      // passed. A null cause still needs a zero exit and no signal.
      outcome.resolve(
        performance.now() > deadline ? 'native-timeout' : (cause ?? (code || signal ? 'native-exit' : null)),
      );
    });

    // Killing is a request, so the close gets CLOSE_MS more to arrive. If it doesn't, the caller
    // is let go with 'native-close-unverified', but `running` stays true until the child's close
    // or error event, and a new call is refused as busy.
    const late = setTimeout(() => {
      child.kill();
      closing = setTimeout(() => outcome.resolve('native-close-unverified'), CLOSE_MS);
    }, left);
    let closing: NodeJS.Timeout | undefined;
    const cause = await outcome.promise;
    clearTimeout(late);
    clearTimeout(closing);
    if (cause) throw new PrivateLogFailure(cause);
  }

  return { busy: () => running, makePrivate };
}

function nativeFailureCause(error: ExecFileException, stderr: string): string {
  if (error.code === 'ETIMEDOUT') return 'native-timeout';
  if (['ENOENT', 'EACCES', 'EPERM'].includes(`${error.code}`)) return 'native-spawn';
  // `execFile` gives an exit status as a number. Output over MOST_OUTPUT comes with a string code
  // and death by a signal with null, so both end here.
  if (typeof error.code !== 'number') return 'native-failed';
  return stderr.trim() === UNVERIFIED ? 'acl-unverified' : 'native-exit';
}
